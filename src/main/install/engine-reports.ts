/*
 * Asks the engine's command line about itself, for a full report or just its version, within a
 * time limit. Both ways first check that the command can be invoked. The doctor's text is fetched
 * anew for each call and stripped of terminal codes, while the version goes through a cache whose
 * `generation` keeps a reading begun before a clear from filling it afterwards.
 */
import { execFile } from 'node:child_process';
import { engineEnvironment, ostrelCliArgs, runEngineCommand, stripAnsi } from '../engine-files/index.ts';
import { HIDDEN_SUBPROCESS_OPTIONS } from '../processes/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { canInvokeOstrelCli } from './program.ts';

const DOCTOR_LIMIT_MS = 30_000;
const VERSION_LIMIT_MS = 10_000;

/** The engine's own report on itself, or why there is none. */
export async function runOstrelDoctor(): Promise<string> {
  if (!canInvokeOstrelCli()) return 'Quorvel is not installed.';
  const { OSTREL_PYTHON, OSTREL_REPO } = enginePaths;
  const options = {
    ...HIDDEN_SUBPROCESS_OPTIONS,
    cwd: OSTREL_REPO,
    env: engineEnvironment(),
    timeout: DOCTOR_LIMIT_MS,
  };
  return new Promise((resolve) => {
    // A failure, the time limit included, resolves rather than rejects: the caller gets the
    // engine's error text, or a fixed sentence when that is empty.
    execFile(OSTREL_PYTHON, ostrelCliArgs(['doctor']), options, (failure, stdout, stderr) =>
      resolve(failure ? stripAnsi(stderr) || 'Doctor check failed.' : stripAnsi(stdout)),
    ).stdin?.end();
  });
}

/** Remembers the engine's version until the engine may be another one. */
export function createVersionCache(read = readVersion) {
  let cached: string | undefined;
  let reading: Promise<string | null> | undefined;
  let generation = 0;

  async function readOnce(): Promise<string | null> {
    const mine = generation;
    const version = await read();
    if (mine === generation) [cached, reading] = [version ?? undefined, undefined];
    return version;
  }

  return {
    async getOstrelVersion(): Promise<string | null> {
      if (cached !== undefined) return cached;
      // Callers that arrive during a reading share its promise, so one process answers them.
      reading ??= readOnce();
      return reading;
    },
    clearVersionCache(): void {
      generation += 1;
      [cached, reading] = [undefined, undefined];
    },
  };
}

async function readVersion(): Promise<string | null> {
  if (!canInvokeOstrelCli()) return null;
  const { ok, output } = await runEngineCommand(['--version'], { timeoutMs: VERSION_LIMIT_MS });
  return ok ? output.trim() || null : null;
}
