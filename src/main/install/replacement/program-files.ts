/** What can be told of an installation whose installer leaves no notes. */
import { type Dirent, existsSync, statSync } from 'node:fs';
import { readdir, readFile, readlink, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { enginePaths } from '../../profile-paths/index.ts';
import { digest } from '../../shared-files/index.ts';
import { INSTALLER_NOTE, STAMP } from './stamp.ts';

/** The files that were installed, with their digests: the installer's list, or ours where it leaves none. */
export const FILE_LIST = '.installed-files.json';
/** Made from the listed files, by the installer or by us. */
export const MADE = ['venv', STAMP, INSTALLER_NOTE];

/** Another value when another folder took the program's place. */
export const programIdentity = () => statSync(enginePaths.OSTREL_REPO, { throwIfNoEntry: false })?.ino;

/** Files and links of the program, without what Python makes of them. */
async function* programFiles(folder: string, below = ''): AsyncGenerator<[path: string, entry: Dirent]> {
  for (const entry of await readdir(join(folder, below), { withFileTypes: true })) {
    const path = below + entry.name;
    if (entry.name === '__pycache__' || path === FILE_LIST || MADE.includes(path)) continue;
    if (entry.isDirectory()) yield* programFiles(folder, `${path}/`);
    else yield [path, entry];
  }
}

/** Whether the program was changed in its place. */
export async function changedSince(folder: string, time: number): Promise<boolean> {
  for await (const [path, entry] of programFiles(folder))
    if (entry.isFile() && (await stat(join(folder, path))).ctimeMs >= time) return true;
  return false;
}

export const contentDigest = async (path: string, entry: Dirent) =>
  digest(entry.isSymbolicLink() ? await readlink(path) : await readFile(path));

/** Notes what a new program folder consists of, so that nothing of it is later taken for the user's own. */
export async function listInstalledFiles(folder: string): Promise<void> {
  if (existsSync(join(folder, FILE_LIST))) return;
  const files: { path: string; sha256: string }[] = [];
  for await (const [path, entry] of programFiles(folder))
    if (entry.isFile() || entry.isSymbolicLink())
      files.push({ path, sha256: await contentDigest(join(folder, path), entry) });
  await writeFile(join(folder, FILE_LIST), JSON.stringify({ schemaVersion: 1, files }));
}
