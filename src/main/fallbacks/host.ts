import { execFile } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { removeWhenFree, textWhenFree } from '../../platform/files/index.ts';
import type { App } from '../../platform/types.ts';
import { replaceFile } from '../roots/index.ts';

const COMMAND_MS = 30_000;

/** The machine that the application starts on; a test brings its own. */
export interface FallbackHost {
  app: Pick<App, 'userData' | 'version' | 'executable' | 'addSwitch' | 'onChildGone' | 'relaunch' | 'quit' | 'exit'>;
  platform: NodeJS.Platform;
  argv: string[];
  env: NodeJS.ProcessEnv;
  /** Rejects unless the command ends well. */
  run(command: string, words: string[]): Promise<unknown>;
}

export const thisMachine = (app: App): FallbackHost => ({
  app,
  platform: process.platform,
  argv: process.argv,
  env: process.env,
  run: (command, words) => promisify(execFile)(command, words, { windowsHide: true, timeout: COMMAND_MS }),
});

/** One line of JSON that a start leaves for the next, in the user's folder: no data root is open yet. */
export function noteFile({ app }: FallbackHost, name: string) {
  const file = join(app.userData, name);
  return {
    read(): unknown {
      try {
        return JSON.parse(textWhenFree(file));
      } catch {
        return undefined; // missing or damaged: as at the very first start
      }
    },
    write(note: object): void {
      mkdirSync(app.userData, { recursive: true });
      replaceFile(file, `${JSON.stringify(note)}\n`);
    },
    remove: () => removeWhenFree(file),
  };
}
