import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { type CoreIssue, type DiagnosticErrno, fixedDiagnosticErrno } from '../../../shared/engine/diagnostics.ts';
import { HIDDEN_SUBPROCESS_OPTIONS } from '../../processes/index.ts';

const MAX_OUTPUT_BYTES = 1_048_576;
const CLOSE_GRACE_MS = 3000;

export interface BackendProbeResult {
  /** Both empty when either grew too long. */
  stdout: string;
  stderr: string;
  code: number | null;
  failure?: 'timeout' | 'spawn' | 'process' | 'exit';
  errno?: DiagnosticErrno;
}

const nothing = { stdout: '', stderr: '', code: null };

/** Runs the engine's Python to look at the installation, one process at a time. */
export function createProbe(platform: NodeJS.Platform = process.platform) {
  /** Settles when the running process has closed, which may be long after its answer was given up. */
  let closing: Promise<void> | undefined;

  /** `deadline` is a time of `performance.now()`. Never rejects. */
  async function runBackendProbe(
    phase: 'core' | 'tree',
    executable: string,
    args: string[],
    options: Pick<SpawnOptions, 'cwd' | 'env'>,
    deadline: number,
  ): Promise<BackendProbeResult> {
    const left = deadline - performance.now();
    if (left <= 0) return { ...nothing, failure: 'timeout' };
    if (closing) return { ...nothing, failure: 'process' };

    let child: ChildProcess;
    try {
      child = spawn(executable, args, { ...options, ...HIDDEN_SUBPROCESS_OPTIONS, stdio: ['ignore', 'pipe', 'pipe'] });
    } catch (error) {
      const errno = fixedDiagnosticErrno((error as NodeJS.ErrnoException).code);
      return { ...nothing, failure: 'spawn', ...(errno && { errno }) };
    }
    const end = () => void child.kill('SIGKILL');
    process.once('exit', end); // it changes nothing, and nobody would hear its answer
    const closed = Promise.withResolvers<void>();
    closing = closed.promise;
    const answer = Promise.withResolvers<BackendProbeResult>();
    let started = false;
    let [failure, errno]: [BackendProbeResult['failure'], DiagnosticErrno | undefined] = [undefined, undefined];
    const collect = (stream: NodeJS.ReadableStream | null) => {
      const output = { chunks: [] as Buffer[], size: 0, oversized: false };
      stream?.on('data', (chunk: Buffer) => {
        if (output.size + chunk.length > MAX_OUTPUT_BYTES) output.oversized = true;
        else output.size += output.chunks.push(chunk) && chunk.length;
      });
      return output;
    };
    const [stdout, stderr] = [collect(child.stdout), collect(child.stderr)];

    // A process that is left to finish keeps others from starting: two probes at once would be one too many.
    const late = setTimeout(
      () => {
        if (phase === 'tree' && platform !== 'win32') child.kill('SIGKILL');
        answer.resolve({ ...nothing, failure: 'timeout' });
      },
      Math.max(1, left),
    );
    child.once('spawn', () => {
      started = true;
    });
    child.on('error', (error: NodeJS.ErrnoException) => {
      failure = started ? 'process' : 'spawn';
      errno = fixedDiagnosticErrno(error.code);
    });
    child.on('close', (code, signal) => {
      clearTimeout(late);
      process.off('exit', end);
      closing = undefined;
      closed.resolve();
      const oversized = stdout.oversized || stderr.oversized;
      failure ??= signal || oversized ? 'process' : code === 0 ? undefined : 'exit';
      const text = ({ chunks }: typeof stdout) => (oversized ? '' : Buffer.concat(chunks).toString('utf8'));
      answer.resolve({
        stdout: text(stdout),
        stderr: text(stderr),
        code: failure === 'spawn' ? null : code,
        ...(failure && { failure }),
        ...(errno && { errno }),
      });
    });
    return answer.promise;
  }

  return {
    runBackendProbe,
    hasOwnedBackendProbe: () => closing !== undefined,
    /** Gives a running process a moment to close; whether none runs any more. */
    async waitForBackendProbeClose(): Promise<boolean> {
      if (!closing) return true;
      const late = Promise.withResolvers<boolean>();
      const timer = setTimeout(() => late.resolve(false), CLOSE_GRACE_MS);
      const gone = await Promise.race([closing.then(() => true), late.promise]);
      clearTimeout(timer);
      return gone;
    },
  };
}

/** What a process itself went wrong with, whatever it found out. */
export function probeProcessIssue({ failure, errno }: BackendProbeResult): CoreIssue | undefined {
  if (failure === 'timeout') return { category: 'probe_timeout' };
  if (failure !== 'spawn' && failure !== 'process') return undefined;
  const category = failure === 'spawn' ? 'probe_spawn_failure' : 'probe_process_failure';
  return { category, ...(errno && { errno }) };
}
