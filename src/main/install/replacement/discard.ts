import { readdir, readFile, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { moveWhenFree, whenFree } from '../../../platform/files/index.ts';
import { isRecord } from '../../../shared/record.ts';
import { PATCH_NOTE, readPatchNote, SERVER_SOURCE } from '../../engine-patch/index.ts';
import { contentDigest, FILE_LIST, MADE } from './program-files.ts';

/**
 * Deletes of a replaced engine what is provably still as the installer left it. The rest is the user's: the folder
 * then stays beside `program`, under the name that is returned.
 */
export async function discardEngine(folder: string, program: string): Promise<string | undefined> {
  const installed = await readFileList(folder);
  if (installed) {
    // Our own patch is no change of the user's, unless it was laid over one.
    const patch = await readPatchNote(folder);
    if (patch && patch.original === installed.get(SERVER_SOURCE) && patch.patched !== patch.original) {
      installed.set(SERVER_SOURCE, patch.patched).set(`${SERVER_SOURCE}.orig`, patch.original);
    }
    for (const name of MADE) await remove(join(folder, name));
    await removeUnchanged(folder, '', installed);
    await remove(join(folder, PATCH_NOTE));
    await remove(join(folder, FILE_LIST)); // last, so that a run that was cut short can be taken up again
  }
  if (await removeIfEmpty(folder)) return undefined;
  const kept = `${program}.kept-${new Date().toISOString().replace(/[:.]/g, '-')}`;
  await moveWhenFree(folder, kept);
  return kept;
}

async function readFileList(folder: string): Promise<Map<unknown, unknown> | undefined> {
  try {
    const { files } = JSON.parse(await whenFree(() => readFile(join(folder, FILE_LIST), 'utf8')));
    return new Map((files as unknown[]).filter(isRecord).map(({ path, sha256 }) => [path, sha256]));
  } catch {
    return undefined; // without the list nothing can be told from the user's own
  }
}

/** Walks what is there and never the list, so neither a link nor a path in the list leads out of the folder. */
async function removeUnchanged(root: string, below: string, installed: Map<unknown, unknown>): Promise<void> {
  const entries = await readdir(join(root, below), { withFileTypes: true }).catch(() => []); // not ours to read: stays
  for (const entry of entries) {
    const relative = below + entry.name;
    const path = join(root, relative);
    if (entry.isDirectory() && entry.name === '__pycache__') {
      await remove(path);
    } else if (entry.isDirectory()) {
      await removeUnchanged(root, `${relative}/`, installed);
      await removeIfEmpty(path);
    } else if ((entry.isFile() || entry.isSymbolicLink()) && installed.has(relative)) {
      const found = await contentDigest(path, entry).catch(() => undefined); // unreadable: stays
      if (found && found === installed.get(relative)) await remove(path);
    }
  }
}

/** What can't be deleted is kept with the user's files, and is in nobody's way there. */
const remove = (path: string) =>
  rm(path, { recursive: true, force: true }).catch((error) => console.warn('[engine] not deleted:', error.message));

const removeIfEmpty = (path: string) =>
  rmdir(path).then(
    () => true,
    () => false, // something is left in it
  );
