import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { inspect } from 'node:util';
import { maskSecrets } from './mask-secrets.ts';

type LogLevel = 'debug' | 'info' | 'warn' | 'error';

/** Beyond this size the log moves to `desktop.log.1`, in place of the one before. */
const MAX_BYTES = 4 * 1024 * 1024;
/** A page's error can hold a whole picture as its address. */
const MAX_ENTRY = 32 * 1024;

const printable = (text: string) => maskSecrets(text.slice(0, MAX_ENTRY));

/** Errors come with their cause, which often says more than they do. */
const asText = (value: unknown): string =>
  typeof value === 'string' ? value : inspect(value, { breakLength: Number.POSITIVE_INFINITY, depth: 5 });

/** Adds one entry to `desktop.log` in the `logs` folder of `home`. Logging never fails its caller. */
export function appendDesktopLog(level: LogLevel, values: unknown[], home = process.env.OSTREL_HOME): void {
  if (!home) return;
  const folder = join(home, 'logs');
  const file = join(folder, 'desktop.log');
  const line = `${new Date().toISOString()} ${level} ${printable(values.map(asText).join(' '))}\n`;
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 }); // often the first thing in a new home, which keeps its mode
    if ((statSync(file, { throwIfNoEntry: false })?.size ?? 0) > MAX_BYTES) renameSync(file, `${file}.1`);
    appendFileSync(file, line, { mode: 0o600 });
  } catch {
    // A full disk or a read-only home must not stop the application, and there is nowhere else to report it.
  }
}

/** From now on the main process's tagged console lines ("[tag] …") are in the desktop log too. */
export function installDesktopLogCapture(target: Console = console): void {
  // Whoever read our output may be gone. Unheard, each lost line is an uncaught error, which is printed, and lost in turn.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  const levels = { debug: 'debug', log: 'info', info: 'info', warn: 'warn', error: 'error' } as const;
  for (const [method, level] of Object.entries(levels) as [keyof typeof levels, LogLevel][]) {
    const print = target[method].bind(target);
    target[method] = (...values: unknown[]) => {
      const shown = values.map((value) => printable(asText(value)));
      print(...shown);
      if (typeof values[0] === 'string' && values[0].startsWith('[')) appendDesktopLog(level, shown);
    };
  }
}
