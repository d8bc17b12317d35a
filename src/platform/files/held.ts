/**
 * On Windows a scanner, an indexer or a backup holds a new file for a moment, and nobody can replace, move, read or
 * remove it meanwhile. Whoever does that to a file that others know does it through here.
 */
import { openSync, readFileSync, renameSync, statSync, unlinkSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { pause } from './pause.ts';

/** The main process stands still as long, and another Quorvel waits a second for its turn. */
const LIMIT_MS = 700;
const LIMIT_WITHOUT_BLOCKING_MS = 10_000;

/** What was waited for in vain: the thread doesn't stop for it again before one attempt has succeeded. */
const givenUp = new Set<string>();

function whileHeld<T>(what: string, attempt: () => T, isMomentary: (code: string) => boolean): T {
  const begun = performance.now();
  for (;;) {
    try {
      const result = attempt();
      givenUp.delete(what);
      return result;
    } catch (error) {
      if (!isMomentary(codeOf(error)) || givenUp.has(what)) throw error;
      if (performance.now() - begun > LIMIT_MS) {
        givenUp.add(what);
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
export const moveWhenFree = (from: string, to: string, platform = process.platform): Promise<void> =>
  untilFree(
    () => rename(from, to),
    (code) => mayPass(code, to, platform),
  );

/** Opens or reads a file, for whoever can wait. */
export const whenFree = <T>(attempt: () => Promise<T>): Promise<T> => untilFree(attempt, isInUse);

async function untilFree<T>(attempt: () => Promise<T>, isMomentary: (code: string) => boolean): Promise<T> {
  for (const begun = performance.now(); ; await wait(100)) {
    try {
      return await attempt();
    } catch (error) {
      if (!isMomentary(codeOf(error)) || performance.now() - begun > LIMIT_WITHOUT_BLOCKING_MS) throw error;
    }
  }
}

/** One that was taken for unreadable would be taken for damaged or absent, and written anew. */
export const readWhenFree = (file: string): Buffer => whileUnreadable(file, () => readFileSync(file));
export const textWhenFree = (file: string): string => readWhenFree(file).toString();
export const openWhenFree = (file: string, flags: string | number, mode?: number): number =>
  whileUnreadable(file, () => openSync(file, flags, mode));

/** Many a program lets others read what it holds, so a reader's success says nothing about the next write. */
const whileUnreadable = <T>(file: string, attempt: () => T): T => whileHeld(`read ${file}`, attempt, isInUse);

/** False when there is no such file, or somebody else was quicker. */
export function removeWhenFree(file: string, platform = process.platform): boolean {
  try {
    whileHeld(
      file,
      () => unlinkSync(file),
      (code) => mayPass(code, file, platform),
    );
    return true;
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return false;
    throw error;
  }
}

const isInUse = (code: string): boolean => code === 'EBUSY';
const codeOf = (error: unknown): string => (error instanceof Error && 'code' in error ? String(error.code) : '');

/** Windows says the same of a file in use, of one that is protected, and of a folder that stands in the way. */
function mayPass(code: string, target: string, platform: NodeJS.Platform): boolean {
  if (platform !== 'win32' || !['EPERM', 'EACCES', 'EBUSY'].includes(code)) return false;
  const there = statSync(target, { throwIfNoEntry: false });
  return !there || (there.isFile() && (there.mode & 0o200) !== 0);
}
