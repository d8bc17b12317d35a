/*
 * Starts one of two Python programs with the engine's interpreter, in the engine's folder and with
 * a profile's environment, and hands on its output as it comes. The caller gets `closed` and `end`
 * at once, though the process is spawned only when the environment is ready. `child` and
 * `isEnded`, shared by `run` and `end`, cover the time between.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { profileCommandEnv } from '../dashboard/index.ts';
import { environmentFinisher } from '../engine-files/index.ts';
import { HIDDEN_SUBPROCESS_OPTIONS } from '../processes/index.ts';
import { enginePaths } from '../profile-paths/index.ts';

const RUNNERS = { 'weixin-qr': 'weixin_qr_runner.py', pairing: 'pairing_runner.py' };

interface Runner {
  /** The exit code, null after a signal; rejects when it couldn't be started. */
  closed: Promise<number | null>;
  end(): void;
}
export type StartRunner = (
  name: keyof typeof RUNNERS,
  words: string[],
  profile: string | undefined,
  onOutput: (text: string) => void,
) => Runner;

/** Starts the shipped Python programs on the local engine's own code. */
export function runnersIn(resources: string): StartRunner {
  return (name, words, profile, onOutput) => {
    const owner = profile || 'default';
    const shipped = join(resources, name, RUNNERS[name]);
    const program = existsSync(shipped) ? shipped : join(process.cwd(), 'resources', name, RUNNERS[name]);
    let child: ChildProcess | undefined;
    let isEnded = false;

    async function run(): Promise<number | null> {
      const finish = await environmentFinisher(owner);
      // An `end` during the wait found no child to kill, so the process mustn't be started any
      // more.
      if (isEnded) return null;
      const started = spawn(enginePaths.OSTREL_PYTHON, [program, ...words], {
        ...HIDDEN_SUBPROCESS_OPTIONS,
        cwd: enginePaths.OSTREL_REPO,
        env: finish(profileCommandEnv(owner)),
        stdio: ['ignore', 'pipe', 'pipe'],
      });
      child = started;
      // Chunks may break in the middle of a line, so callers have to join them; setting the
      // encoding keeps characters of several bytes whole.
      started.stdout.setEncoding('utf8').on('data', onOutput);
      started.stderr
        .setEncoding('utf8')
        .on('data', (text: string) => text.trim() && console.warn(`[${name} runner]`, text.trim()));
      // `close` comes after the output streams have ended, so `onOutput` has heard everything by
      // then, which `exit` wouldn't promise.
      return new Promise((resolve, reject) => {
        started.on('close', resolve).on('error', (error: NodeJS.ErrnoException) => {
          reject(error.code === 'ENOENT' ? new Error('needs-local-engine') : error);
        });
      });
    }

    function end(): void {
      isEnded = true;
      child?.kill();
    }
    return { closed: run(), end };
  };
}
