import { orchestrateWorkerKill, psProcessOps } from './kill-tree.ts';
import { killWindowsProcessTrees } from './windows-kill.ts';

/** Ends processes with all that they started. `stop` is the owner's own way to end them, and is called in any case. */
export function endProcessTrees(
  pids: () => readonly number[],
  stop: () => void = () => {},
): Promise<{ clean: boolean }> {
  return process.platform === 'win32'
    ? killWindowsProcessTrees(pids(), stop)
    : orchestrateWorkerKill({ getDashboardPids: pids, stopDashboards: stop, ops: psProcessOps });
}
