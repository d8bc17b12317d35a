import { existsSync, lstatSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { digest } from '../../shared-files/index.ts';

/** No link stands anywhere on the way, so the path leads where it says. */
export function plainPath(root: string, relative: string): boolean {
  const names = relative.split('/');
  const way = [root, ...names.map((_, last) => join(root, ...names.slice(0, last + 1)))];
  return way.every((path) => !lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink());
}

/** The folder holds exactly the expected files, each with its expected SHA-256. */
export async function matches(root: string, expected: unknown): Promise<boolean> {
  if (!existsSync(root)) return false;
  const found = await digestTree(root).catch(() => undefined); // what can't be read isn't proved unchanged
  return found !== undefined && isDeepStrictEqual(Object.fromEntries(found), expected);
}

async function digestTree(root: string, below = ''): Promise<[path: string, sha256: string][]> {
  const found: [string, string][] = [];
  for (const entry of await readdir(join(root, below), { withFileTypes: true })) {
    const path = below + entry.name;
    if (entry.isDirectory()) found.push(...(await digestTree(root, `${path}/`)));
    else if (entry.isFile()) found.push([path, digest(await readFile(join(root, path)))]);
    else throw new Error(`${path} is neither a file nor a folder`);
  }
  return found;
}
