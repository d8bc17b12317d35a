import { chmod, readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { basename, join, relative } from 'node:path';
import { decodeKnown } from '../../../shared/text-encoding.ts';
import { extractToTemp } from '../../archives/index.ts';
import { Refusal } from '../refusal.ts';
import { SKILL_FILE } from '../rules/layout.ts';

/** What an engine reads, as UTF-8. Tables and programs stay as others expect them. */
const TEXT_ENDING = /\.(md|txt|json|ya?ml)$/i;
const MOST_BYTES = 16 << 20;

/** Unpacks what the user chose. */
export async function unpackGiven(archive: string, room: string): Promise<string> {
  const folder = await extractToTemp(archive, room);
  await writeTextsAsUtf8(folder);
  return folder;
}

/** An editor on Windows may have saved them in UTF-16 or the system's own encoding, or with a mark in front. */
export async function writeTextsAsUtf8(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true, recursive: true })) {
    const file = join(entry.parentPath, entry.name);
    if (!entry.isFile() || !TEXT_ENDING.test(file) || (await stat(file)).size > MOST_BYTES) continue;
    const bytes = await readFile(file);
    const text = decodeKnown(bytes);
    if (text === undefined && basename(file) === SKILL_FILE)
      throw new Refusal('import-encoding', { file: relative(folder, file) });
    if (text === undefined || bytes.equals(Buffer.from(text))) continue;
    await chmod(file, 0o644); // The copy of a locked file is locked, too.
    await writeFile(file, text);
  }
}
