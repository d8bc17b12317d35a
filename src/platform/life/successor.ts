import { spawn } from 'node:child_process';

const AFTER = 'QUORVEL_AFTER';

/** Starts the same program again. It waits in `predecessorGone` until this process has ended. `output`: to where ours goes. */
export function startSuccessor(args: string[], output: 'ignore' | 'inherit'): void {
  spawn(process.execPath, [...process.execArgv, ...args], {
    detached: true,
    stdio: ['pipe', output, output],
    env: { ...process.env, [AFTER]: '1' },
  }).unref();
}

/** The first thing in every process: after a relaunch the old one must be gone before anything is read or locked. */
export async function predecessorGone(): Promise<void> {
  if (!process.env[AFTER]) return;
  delete process.env[AFTER];
  // The pipe from the old process ends exactly when that process does.
  await new Promise((resolve) => {
    process.stdin.once('end', resolve).once('error', resolve).resume();
  });
}
