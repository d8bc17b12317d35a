import { execFile } from 'node:child_process';
import { realpathSync } from 'node:fs';
import { readlink } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { promisify } from 'node:util';

/** What a cleanup does to the machine; a test gives its own. */
export interface LockerMachine {
  platform: NodeJS.Platform;
  pid: number;
  /** What the command printed. Rejects as `execFile` does. */
  run(command: string, words: string[]): Promise<string>;
  /** Linux only; empty when it isn't ours to read. */
  executableOf(pid: number): Promise<string>;
  realpath(path: string): string | undefined;
  signal(pid: number, signal: NodeJS.Signals): void;
  wait(ms: number): Promise<unknown>;
  now(): number;
}

export const thisMachine: LockerMachine = {
  platform: process.platform,
  pid: process.pid,
  async run(command, words) {
    const options = { timeout: 5000, windowsHide: true, maxBuffer: 8 << 20, env: { ...process.env, LC_ALL: 'C' } };
    return (await promisify(execFile)(command, words, options)).stdout;
  },
  executableOf: (pid) => readlink(`/proc/${pid}/exe`).catch(() => ''), // another user's, or ended
  realpath(path) {
    try {
      return realpathSync.native(path);
    } catch {
      return undefined; // deleted, or not ours to follow
    }
  },
  signal: (pid, signal) => void process.kill(pid, signal),
  wait,
  now: () => performance.now(),
};
