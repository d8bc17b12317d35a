import { execFile } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import { pidIsAlive } from './pid-is-alive.ts';

interface WindowsKillOptions {
  /** Ends one tree; resolves to whether it could. */
  killRoot?(pid: number): Promise<boolean>;
  /** The roots whose end counts; all of them when absent. */
  verify?: Iterable<number>;
}

const POLL_MS = 100;
const LIMIT_MS = 2000;

/** The same as `orchestrateWorkerKill` for Windows, where the system itself knows the trees. */
export async function killWindowsProcessTrees(
  roots: readonly number[],
  stop: () => void,
  { killRoot = taskkill, verify = roots }: WindowsKillOptions = {},
): Promise<{ clean: boolean }> {
  // The trees first: once a root has ended, the system no longer finds what it started.
  await Promise.all(roots.map(killRoot));
  stop();
  const wanted = [...verify];
  for (let waited = 0; wanted.some(pidIsAlive); waited += POLL_MS) {
    if (waited >= LIMIT_MS) return { clean: false };
    await wait(POLL_MS);
  }
  return { clean: true };
}

export function taskkill(pid: number): Promise<boolean> {
  const options = { timeout: 10_000, windowsHide: true };
  return new Promise((resolve) => {
    execFile('taskkill', ['/PID', String(pid), '/T', '/F'], options, (error) => resolve(!error));
  });
}
