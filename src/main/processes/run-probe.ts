import { execFile } from 'node:child_process';
import { HIDDEN_SUBPROCESS_OPTIONS } from './hidden-console.ts';

/** What one question about processes may take: on a busy machine even a short program needs seconds. Nothing blocks meanwhile. */
export const PROBE_MS = 5000;

interface ProbeOutput {
  /** Null when the program could not be run, or not in time. */
  status: number | null;
  stdout: Buffer;
}

/** Runs a short program that tells of processes. Never rejects. */
export function runProbe(
  command: string,
  args: string[],
  timeout: number,
  more: { cwd?: string; env?: NodeJS.ProcessEnv } = {},
): Promise<ProbeOutput> {
  const limits = { timeout, killSignal: 'SIGKILL', maxBuffer: 64 << 20, encoding: 'buffer' } as const;
  return new Promise<ProbeOutput>((resolve) => {
    const probe = execFile(command, args, { ...HIDDEN_SUBPROCESS_OPTIONS, ...limits, ...more }, (error, stdout) => {
      const code = error ? error.code : 0;
      resolve({ status: typeof code === 'number' && !probe.killed ? code : null, stdout });
    });
    probe.stdin?.end();
  }).catch(() => ({ status: null, stdout: Buffer.alloc(0) })); // some failures to start are thrown
}
