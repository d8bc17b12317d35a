import { existsSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { BACKGROUND_SIDECAR_FILE, deleteFromSidecar } from '../overlays/index.ts';
import { SESSION_LIST } from '../sessions/cache-file.ts';
import { EMERGENCY_COPIES, inTransaction, openDatabase, type Store, storePath } from '../store.ts';
import { deleteSessionRows } from './delete-rows.ts';
import { eraseMessages, mergeTextIndexes } from './erase-store.ts';
import { type ProfileSlices, SLICE_MS } from './slices.ts';
import { forgetDeletedSessions, noteDeletedSessions, readDeletedSessions } from './unfinished.ts';
import { eraseUnnamed, namesInSessions, pathsIn } from './unnamed-files.ts';

/** What an import has replaced lies there as the agent's folder was, with the files of its messages. */
const REPLACED = 'before-import-';
const FILES = ['images', 'attachments'];

/**
 * Before each update of the engine the store is copied, unasked, and an import keeps what it replaces. Takes deleted
 * sessions out of these, too. Fails only when the store of `slices` was let go of: somebody may then be at work on them.
 */
export async function eraseFromCopies(
  slices: ProfileSlices,
  sessionIds: readonly string[],
  profile: string,
): Promise<void> {
  const home = dirname(storePath(profile));
  const copies = [
    ...(await foldersIn(join(home, EMERGENCY_COPIES), '')),
    ...(await foldersIn(join(home, 'backups'), REPLACED)),
  ];
  for (const folder of copies) {
    try {
      using copy = openDatabase(join(folder, 'state.db'), 'rw');
      await eraseFromCopy(slicesOf(copy, slices), folder, sessionIds, profile);
    } catch (error) {
      slices.reader();
      console.warn('[sessions] a copy of the store keeps what was deleted:', folder, error);
    }
  }
}

/** Mostly there are none. */
async function foldersIn(parent: string, beginning: string): Promise<string[]> {
  const names = await readdir(parent).catch(() => []);
  return names.filter((name) => name.startsWith(beginning) && !name.startsWith('.')).map((name) => join(parent, name));
}

async function eraseFromCopy(
  copy: ProfileSlices,
  folder: string,
  sessionIds: readonly string[],
  profile: string,
): Promise<void> {
  const present = copy
    .reader()
    .prepare('SELECT s.id FROM json_each(?) gone JOIN sessions s ON s.id = gone.value')
    .all(JSON.stringify(sessionIds))
    .map((row) => String(row.id));
  const remove = (db: Store) => {
    deleteSessionRows(db, present);
    noteDeletedSessions(db, present);
  };
  if (present.length > 0) await copy.write((db) => inTransaction(db, 'write', () => remove(db)));
  const unfinished = readDeletedSessions(copy.reader());
  if (unfinished.length === 0) return;
  const sidecar = join(folder, BACKGROUND_SIDECAR_FILE);
  if (existsSync(sidecar)) {
    using answers = openDatabase(sidecar, 'rw');
    deleteFromSidecar(answers, unfinished);
  }
  await rm(join(folder, SESSION_LIST), { force: true }); // with titles; made anew from the store
  for (const word of FILES) {
    const names = await readdir(join(folder, word)).catch(() => []);
    const stored = new Map(names.map((name) => [`${word}/${name}`, join(folder, word, name)]));
    const files = { stored, word, namesIn: pathsIn, profiles: [profile] };
    if (stored.size > 0) await eraseUnnamed(copy, files, await namesInSessions(copy, files, unfinished));
  }
  await eraseMessages(copy, unfinished);
  await mergeTextIndexes(copy, () => true);
  await copy.write((db) => forgetDeletedSessions(db, unfinished)); // Closing it empties its log.
}

/** Nobody else writes to a copy; the work on it ends with that on the store. */
function slicesOf(copy: Store, store: ProfileSlices): ProfileSlices {
  const slices: ProfileSlices = {
    holds: store.holds,
    besides: () => slices,
    reader: () => copy,
    async write(slice) {
      store.reader();
      const result = slice(copy);
      await wait(SLICE_MS);
      return result;
    },
  };
  return slices;
}
