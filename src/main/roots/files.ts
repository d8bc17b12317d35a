import { randomUUID } from 'node:crypto';
import { closeSync, fsyncSync, linkSync, openSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { moveInPlace, removeWhenFree } from '../../platform/files/index.ts';

/** Present, absent, or null when the question itself failed; a failed question is never taken for absence. */
export type Presence = boolean | null;

export function presence(path: string): Presence {
  try {
    statSync(path);
    return true;
  } catch (error) {
    return isMissing(error) ? false : null;
  }
}

export function isMissing(error: unknown): boolean {
  return hasCode(error, 'ENOENT');
}

export function isDiskFull(error: unknown): boolean {
  return hasCode(error, 'ENOSPC') || hasCode(error, 'EDQUOT');
}

/**
 * Gives `file` its content once and for all: false when the name was taken, and then nothing is changed.
 * The name appears with the whole content behind it, so a crash never leaves a short file that blocks the name.
 */
export function createFileOnce(file: string, content: string | Uint8Array): boolean {
  if (presence(file)) return false;
  const staged = stageFile(file, content);
  try {
    linkSync(staged, file);
    return true;
  } catch (error) {
    if (hasCode(error, 'EEXIST')) return false;
    throw error;
  } finally {
    removeWhenFree(staged);
  }
}

/** Replaces the whole content of a private file; after a crash the old or the new content stands, never a part. */
export function replaceFile(file: string, content: string | Uint8Array): void {
  const staged = stageFile(file, content);
  try {
    moveInPlace(staged, file);
  } catch (error) {
    discardStaged(staged);
    throw error;
  }
}

/** Never fails its caller: one that somebody holds open stays, until the folder is cleared of leftovers. */
export function discardStaged(staged: string): void {
  try {
    rmSync(staged, { force: true });
  } catch (error) {
    console.warn('[files] left over:', (error as Error).message);
  }
}

/** Writes a new private file beside `file`, flushed to the disk; whoever staged it moves it in place or removes it. */
export function stageFile(file: string, content: string | Uint8Array): string {
  const staged = `${file}.${process.pid}.${randomUUID()}.tmp`;
  const handle = openSync(staged, 'wx', 0o600);
  try {
    writeFileSync(handle, content);
    fsyncSync(handle);
  } catch (error) {
    rmSync(staged, { force: true });
    throw error;
  } finally {
    closeSync(handle);
  }
  return staged;
}

/** Windows can't open a folder to flush it. */
export const FLUSHES_FOLDERS = process.platform !== 'win32';

/** Makes renames and removals in this folder outlast a loss of power. */
export function flushFolder(folder: string): void {
  if (!FLUSHES_FOLDERS) return;
  const handle = openSync(folder, 'r');
  try {
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
}

function hasCode(error: unknown, code: string): boolean {
  return error instanceof Error && 'code' in error && error.code === code;
}
