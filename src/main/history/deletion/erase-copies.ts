import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { EMERGENCY_COPIES, inTransaction, openDatabase, type Store, storePath } from '../store.ts';
import { deleteSessionRows } from './delete-rows.ts';
import { eraseMessages, mergeTextIndexes } from './erase-store.ts';
import { SLICE_MS, type Slices } from './slices.ts';
import { forgetDeletedSessions, noteDeletedSessions, readDeletedSessions } from './unfinished.ts';

/**
 * Before each update of the engine the store is copied, unasked, and the copies stay for months. Takes deleted sessions
 * out of them too. Fails only when the store of `slices` was let go of: an update may then be at work on the copies.
 */
export async function eraseFromCopies(slices: Slices, sessionIds: readonly string[], profile: string): Promise<void> {
  const folder = join(dirname(storePath(profile)), EMERGENCY_COPIES);
  const names = await readdir(folder).catch(() => []); // mostly there are none
  for (const name of names.filter((name) => !name.startsWith('.'))) {
    try {
      using copy = openDatabase(join(folder, name, 'state.db'), 'rw');
      await eraseFromCopy(slicesOf(copy, slices), sessionIds);
    } catch (error) {
      slices.reader();
      console.warn('[sessions] a copy of the store keeps what was deleted:', name, error);
    }
  }
}

async function eraseFromCopy(copy: Slices, sessionIds: readonly string[]): Promise<void> {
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
  await eraseMessages(copy, unfinished);
  await mergeTextIndexes(copy, () => true);
  await copy.write((db) => forgetDeletedSessions(db, unfinished)); // Closing it empties its log.
}

/** Nobody else writes to a copy; the work on it ends with that on the store. */
const slicesOf = (copy: Store, store: Slices): Slices => ({
  reader: () => copy,
  async write(slice) {
    store.reader();
    const result = slice(copy);
    await wait(SLICE_MS);
    return result;
  },
});
