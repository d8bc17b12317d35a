/** What the journalled stores need of the disk. */
import { lstatSync, readdirSync } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { FileTree } from '../archives/index.ts';
import { FLUSHES_FOLDERS, flushFolder } from '../roots/index.ts';
import {
  type FileImage,
  fileBytes,
  prepareFileReplacement,
  removeIfUnchanged,
  sharedText,
} from '../shared-files/index.ts';
import { check } from './wire/fields.ts';

/** Links aren't followed: a broken one is there too. */
export const exists = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined;

export const isLink = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ?? false;

export const isRealFolder = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;

/** Throws "invalid-directory" where something else stands at one of these paths. */
export function checkFoldersIfThere(...paths: string[]): void {
  check(
    paths.every((path) => isRealFolder(path) || !exists(path)),
    'invalid-directory',
  );
}

export function subfolders(folder: string): string[] {
  if (!isRealFolder(folder)) return [];
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => (entry.isDirectory() ? entry.name : []));
}

/** Empty for a missing file. Throws for bytes that writing the text back would lose. */
export const textOf = (bytes: FileImage, name: string) => (bytes ? sharedText(bytes, name) : '');

/** Makes renames in these folders outlast a loss of power. */
export function flushFolders(...folders: string[]): void {
  for (const folder of new Set(folders.filter(exists))) flushFolder(folder);
}

/** Before a rename says that a folder is whole: its files and the folders that name them. */
export async function flushTree(root: string, files: FileTree): Promise<void> {
  const folders = new Set(['.']);
  for (const path of Object.keys(files)) {
    await using file = await open(join(root, path), 'r+');
    await file.sync();
    for (let above = dirname(path); !folders.has(above); above = dirname(above)) folders.add(above);
  }
  for (const path of FLUSHES_FOLDERS ? folders : []) {
    await using folder = await open(join(root, path), 'r');
    await folder.sync();
  }
}

/** For what only takes room. What can't be removed now, the next start tries again. */
export function removeScratch(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true, maxRetries: 2 }).catch(() => {});
}

/** Turns the file from one image into another; throws "publish-failed" when it isn't `from` or the caller is late. */
export function swapFile(file: string, from: FileImage, to: FileImage, current = (): boolean => true): void {
  if (!to) check(removeIfUnchanged(file, from), 'publish-failed');
  else {
    const change = prepareFileReplacement(file, to, { expected: { bytes: from, current, version: () => 'box' } });
    if (!change.publish()) {
      change.rollback();
      throw new Error('publish-failed');
    }
  }
  flushFolders(dirname(file));
}

export const same = (one: FileImage, other: FileImage) =>
  one && other ? Buffer.compare(one, other) === 0 : one === other;

export const holds = (file: string, image: FileImage) => same(fileBytes(file), image);

/** How a journal keeps the bytes of a file. */
export const encodeImage = (image: FileImage) => (image ? Buffer.from(image).toString('base64') : null);

/** Throws for anything that `encodeImage` didn't write. */
export function decodeImage(encoded: unknown): FileImage {
  const image = typeof encoded === 'string' ? Buffer.from(encoded, 'base64') : undefined;
  check(encodeImage(image) === encoded, 'journal-invalid');
  return image;
}
