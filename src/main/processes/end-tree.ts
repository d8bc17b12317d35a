import { type KillOptions, orchestrateWorkerKill, psProcessOps } from './kill-tree.ts';
import { killWindowsProcessTrees, taskkill } from './windows-kill.ts';

interface EndOptions extends KillOptions {
  /** Asked for each root just before the first signal: false leaves it alone, and all below it. */
  stillMeant?(pid: number): Promise<boolean>;
  /** Windows: the processes whose end counts, when they are more than the roots. */
  verify?: readonly number[];
}

/** Ends processes with all that they started. `stop` is the owner's own way to end them, and is called in any case. */
export function endProcessTrees(
  pids: () => readonly number[],
  stop: () => void = () => {},
  { stillMeant, verify, ...patience }: EndOptions = {},
): Promise<{ clean: boolean }> {
  if (process.platform !== 'win32') {
    return orchestrateWorkerKill(
      { getDashboardPids: pids, stopDashboards: stop, stillMeant, ops: psProcessOps },
      patience,
    );
  }
  const killRoot = async (pid: number) => (!stillMeant || (await stillMeant(pid))) && taskkill(pid);
  return killWindowsProcessTrees(pids(), stop, { killRoot, verify });
}
