import { chmodSync, lstatSync, mkdirSync, readdirSync, readlinkSync, realpathSync, rmSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { moveInPlace, readWhenFree } from '../../../platform/files/index.ts';
import { pidIsAlive } from '../../processes/index.ts';
import { discardStaged, isMissing, stageFile } from '../../roots/index.ts';
import { digest } from './digest.ts';
import { EngineFileError } from './file-error.ts';
import { readWholeFile } from './whole-file.ts';
import { alone } from './write-lock.ts';

/** The complete bytes of a file, or nothing when it doesn't exist. */
export type FileImage = Uint8Array | undefined;

export function fileBytes(file: string): Buffer | undefined {
  try {
    return readWholeFile(file);
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

export function sameImage(one: FileImage, other: FileImage): boolean {
  return one === undefined || other === undefined ? one === other : Buffer.compare(one, other) === 0;
}

/** What this process last published, by file: nobody is still saving that. */
const ownWrites = new Map<string, string>();

export function isOwnWrite(file: string, bytes: Buffer): boolean {
  return ownWrites.get(linkTarget(file)) === digest(bytes);
}

/**
 * A rename asks only the folder for leave, so it would replace a file that its owner has protected. In the place of a
 * secret manager's pipe it would leave all its secrets on the disk.
 */
export function isReadOnly(file: string): boolean {
  const found = statSync(file, { throwIfNoEntry: false });
  return found !== undefined && ((found.mode & 0o200) === 0 || found.isFIFO());
}

/** Puts the staged file in place if the target is still the file that was read. The staged file is gone afterwards. */
export function swapIn(staged: string, file: string, previous: FileImage): boolean {
  try {
    return alone(file, () => {
      if (!sameImage(fileBytes(file), previous)) return false;
      const stamp = digest(readWhenFree(staged));
      moveOver(staged, file);
      ownWrites.set(linkTarget(file), stamp);
      return true;
    });
  } finally {
    discardStaged(staged);
  }
}

/** Replaces a small file whole, whoever wrote it last. Readers see the old or the new text, never a part. */
export function safeWriteFile(file: string, text: string, mode?: number): void {
  mkdirSync(dirname(file), { recursive: true });
  const target = linkTarget(file);
  const staged = stageFile(target, text);
  try {
    if (mode !== undefined) chmodSync(staged, mode);
    moveOver(staged, target);
  } finally {
    discardStaged(staged);
  }
}

function moveOver(staged: string, file: string): void {
  if (isReadOnly(file)) throw new EngineFileError('file-read-only', { file });
  moveInPlace(staged, file);
}

/**
 * A user may keep the real file elsewhere, under version control for instance: the link has to survive, also while its
 * target is missing, as on a drive that isn't there.
 */
export function linkTarget(file: string): string {
  try {
    return realpathSync(file);
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
  const isLink = lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink();
  return isLink ? linkTarget(resolve(dirname(file), readlinkSync(file))) : file;
}

const LEFTOVER = /\.(\d+)\.[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/;
const A_DAY = 24 * 60 * 60 * 1000;

/** Removes what a write that was killed left in this folder. Files of writes still under way stay. */
export function removeLeftovers(folder: string): void {
  for (const name of readdirSync(folder)) {
    const pid = LEFTOVER.exec(name)?.[1];
    if (!pid) continue;
    const file = join(folder, name);
    const age = Date.now() - (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? Date.now());
    // The number may belong to another process by now, so a living one protects the file for a day only.
    if (!pidIsAlive(Number(pid)) || age > A_DAY) rmSync(file, { force: true });
  }
}
