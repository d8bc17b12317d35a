/**
 * On Windows a scanner, an indexer or a backup holds a new file for a moment, and nobody can replace, move or read it
 * meanwhile. Whoever writes or moves a file that others know does it through here.
 */
import { renameSync, statSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { pause } from './pause.ts';

/** The main process stands still as long, and another Quorvel waits a second for its turn. */
const LIMIT_MS = 700;
const LIMIT_WITHOUT_BLOCKING_MS = 10_000;

/** Files that were waited for in vain: the thread doesn't stop for them again before one attempt has succeeded. */
const givenUp = new Set<string>();

function whileHeld<T>(file: string, attempt: () => T, isMomentary: (code: string) => boolean): T {
  const begun = performance.now();
  for (;;) {
    try {
      const result = attempt();
      givenUp.delete(file);
      return result;
    } catch (error) {
      if (!isMomentary(codeOf(error)) || givenUp.has(file)) throw error;
      if (performance.now() - begun > LIMIT_MS) {
        givenUp.add(file);
        throw error;
      }
      pause(20);
    }
  }
}

/** Moves a file or folder to its place. A file that stands there is replaced. */
export function moveInPlace(from: string, to: string, platform = process.platform): void {
  whileHeld(
    to,
    () => renameSync(from, to),
    (code) => mayPass(code, to, platform),
  );
}

/** The same for whoever can wait: a folder can't be moved while any file in it is open. */
export async function moveWhenFree(from: string, to: string, platform = process.platform): Promise<void> {
  for (const begun = performance.now(); ; await wait(100)) {
    try {
      return await rename(from, to);
    } catch (error) {
      if (!mayPass(codeOf(error), to, platform) || performance.now() - begun > LIMIT_WITHOUT_BLOCKING_MS) throw error;
    }
  }
}

/** Reads a file that others write. One that was taken for unreadable would be taken for damaged, and written anew. */
export const readWhenFree = <T>(file: string, read: () => T): T => whileHeld(file, read, (code) => code === 'EBUSY');

const codeOf = (error: unknown): string => (error instanceof Error && 'code' in error ? String(error.code) : '');

/** Windows says the same of a file in use, of one that is protected, and of a folder that stands in the way. */
function mayPass(code: string, target: string, platform: NodeJS.Platform): boolean {
  if (platform !== 'win32' || !['EPERM', 'EACCES', 'EBUSY'].includes(code)) return false;
  const there = statSync(target, { throwIfNoEntry: false });
  return !there || (there.isFile() && (there.mode & 0o200) !== 0);
}
