import { copyFile, lstat, mkdir, readdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { exists, listSubdirs } from '../disk.ts';
import { Refusal } from '../refusal.ts';
import { MANIFEST_FILE, SKILL_FILE } from '../rules/layout.ts';
import { unpackGiven, writeTextsAsUtf8 } from './utf8-texts.ts';

const ARCHIVE_ENDING = /\.(zip|tar\.gz|tgz|tar)$/i;

export interface ImportSource {
  /** Our own copy, in the workroom. */
  folder: string;
  /** For a skill that declares none. A single `SKILL.md` has nothing to be named after. */
  name?: string;
}

/** Brings a folder, an archive or a single `SKILL.md` into the workroom, so that what is checked is what is installed. */
export async function takeIn(source: string, room: string): Promise<ImportSource> {
  const found = await lstat(source);
  const copy = join(room, 'import');
  if (found.isSymbolicLink()) throw new Refusal('import-link');
  if (found.isDirectory()) {
    const inner = await innerFolder(source);
    const folder = join(source, inner); // Around it may lie all that somebody ever downloaded.
    if (!(await holdsSomething(folder))) throw new Refusal('import-not-skill');
    await copyFolder(folder, copy);
    await writeTextsAsUtf8(copy);
    return { folder: copy, name: inner || basename(source) };
  }
  if (found.isFile() && basename(source).toUpperCase() === SKILL_FILE.toUpperCase()) {
    await mkdir(copy);
    await copyFile(source, join(copy, SKILL_FILE));
    await writeTextsAsUtf8(copy);
    return { folder: copy };
  }
  if (!found.isFile() || !ARCHIVE_ENDING.test(source)) throw new Refusal('import-not-skill');
  const unpacked = await unpackGiven(source, room);
  const inner = await innerFolder(unpacked);
  return { folder: join(unpacked, inner), name: inner || basename(source).replace(ARCHIVE_ENDING, '') };
}

const holdsSomething = async (folder: string) =>
  (await exists(join(folder, SKILL_FILE))) || exists(join(folder, MANIFEST_FILE));

/** The name of the one folder that the content is wrapped in, if it is. macOS packs a folder of its own beside it. */
async function innerFolder(folder: string): Promise<string> {
  if (await holdsSomething(folder)) return '';
  const [only = '', another] = (await listSubdirs(folder)).filter((name) => name !== '__MACOSX');
  return another ? '' : only;
}

/** All is listed before anything is made, since the copy may lie inside the original. */
async function copyFolder(from: string, to: string): Promise<void> {
  const [folders, files]: [string[], string[]] = [[''], []];
  for (const folder of folders) {
    for (const entry of await readdir(join(from, folder), { withFileTypes: true })) {
      if (!entry.isDirectory() && !entry.isFile()) throw new Refusal('import-link');
      (entry.isFile() ? files : folders).push(join(folder, entry.name));
    }
  }
  for (const folder of folders) await mkdir(join(to, folder));
  for (const file of files) await copyFile(join(from, file), join(to, file));
}
