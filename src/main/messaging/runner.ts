import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { profileCommandEnv } from '../dashboard/index.ts';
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
    const shipped = join(resources, name, RUNNERS[name]);
    const program = existsSync(shipped) ? shipped : join(process.cwd(), 'resources', name, RUNNERS[name]);
    const child = spawn(enginePaths.OSTREL_PYTHON, [program, ...words], {
      ...HIDDEN_SUBPROCESS_OPTIONS,
      cwd: enginePaths.OSTREL_REPO,
      env: profileCommandEnv(profile || 'default'),
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    child.stdout.setEncoding('utf8').on('data', onOutput);
    child.stderr
      .setEncoding('utf8')
      .on('data', (text: string) => text.trim() && console.warn(`[${name} runner]`, text.trim()));
    return {
      closed: new Promise((resolve, reject) => {
        child.on('close', resolve).on('error', (error: NodeJS.ErrnoException) => {
          reject(error.code === 'ENOENT' ? new Error('needs-local-engine') : error);
        });
      }),
      end: () => void child.kill(),
    };
  };
}
