import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { isMissing } from '../roots/index.ts';

/** Each file's path, with "/", and its SHA-256, depth first by name. It survives JSON with its order. */
export type FileTree = Readonly<Record<string, string>>;

/** Rejects with "invalid-directory" unless the path is a folder itself, and no link to one. */
export async function directory(path: string): Promise<void> {
  const found = await lstat(path).catch((error) => {
    if (!isMissing(error)) throw error;
  });
  if (!found?.isDirectory()) throw new Error('invalid-directory');
}

/**
 * Pins what a folder holds. Rejects with "invalid-directory", "unsafe-name", "unsafe-link", "unsafe-file",
 * "expanded-size" (more than `limit` bytes) or "empty-package".
 */
export async function tree(root: string, limit: number): Promise<FileTree> {
  const files: [path: string, sha256: string][] = [];
  let bytes = 0;

  async function visit(folder: string, prefix: string): Promise<void> {
    await directory(folder);
    for (const name of (await readdir(folder)).sort()) {
      if (/[\\:\0]|[. ]$/.test(name)) throw new Error('unsafe-name');
      const path = join(folder, name);
      const found = await lstat(path);
      if (found.isSymbolicLink()) throw new Error('unsafe-link');
      if (found.isDirectory()) {
        await visit(path, `${prefix}${name}/`);
        continue;
      }
      if (!found.isFile() || found.nlink !== 1) throw new Error('unsafe-file');
      bytes += found.size;
      if (bytes > limit) throw new Error('expanded-size');
      files.push([prefix + name, await fileDigest(path)]);
    }
  }

  await visit(root, '');
  if (files.length === 0) throw new Error('empty-package');
  return Object.fromEntries(files);
}

async function fileDigest(file: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const chunk of createReadStream(file)) hash.update(chunk);
  return hash.digest('hex');
}

export const treeDigest = (files: FileTree) => createHash('sha256').update(JSON.stringify(files)).digest('hex');

export const sameTree = (one: FileTree, other: FileTree) => JSON.stringify(one) === JSON.stringify(other);
