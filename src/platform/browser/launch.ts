import { spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { ALWAYS_DARK } from './flags.ts';
import { type Connection, connectPipe } from './pipe.ts';

export interface Browser extends Connection {
  /** Resolves when the process has ended: null when a signal ended it. */
  readonly ended: Promise<number | null>;
  /** Asks it to close its windows and end; ends it by force when it doesn't. */
  close(): Promise<void>;
  /** For one that doesn't listen to us. */
  kill(): void;
}

const CLOSES_WITHIN_MS = 3000;

export function launchBrowser(program: string, flags: string[], onErrorOutput: (text: string) => void): Browser {
  const env = { ...process.env };
  // Without a locale it can't tell the path of a file whose name isn't plain English.
  if (!(env.LC_ALL || env.LC_CTYPE || env.LANG)) env.LC_CTYPE = 'C.UTF-8';
  // GTK's colour is the first thing in the window, before any of the browser's.
  if (flags.includes(ALWAYS_DARK)) env.GTK_THEME ??= 'Adwaita:dark';
  const child = spawn(program, flags, { env, stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] });
  const [, , errors, toBrowser, fromBrowser] = child.stdio as [null, null, Readable, Writable, Readable];
  errors.setEncoding('utf8').on('data', onErrorOutput); // always read, or the browser stops when the pipe is full
  const connection = connectPipe(toBrowser, fromBrowser);
  const ended = new Promise<number | null>((resolve) => {
    child.once('error', (error) => {
      onErrorOutput(`${error.message}\n`);
      resolve(1);
    });
    child.once('exit', resolve);
  });
  void ended.then(connection.end);
  return {
    ...connection,
    ended,
    kill: () => void child.kill('SIGKILL'),
    async close() {
      connection.tell('Browser.close');
      const timer = setTimeout(() => child.kill('SIGKILL'), CLOSES_WITHIN_MS);
      await ended;
      clearTimeout(timer);
    },
  };
}
