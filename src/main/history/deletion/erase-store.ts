import { setTimeout as wait } from 'node:timers/promises';
import { inTransaction, type Store } from '../store.ts';
import { SLICE_MS, type Slices } from './slices.ts';

const MESSAGES_AT_ONCE = 25;
const MERGED_PAGES_AT_ONCE = 32;
const CHECKPOINT_ATTEMPTS = 50;

/** Deletes the messages of sessions that are gone. */
export async function eraseMessages(slices: Slices, sessionIds: readonly string[]): Promise<void> {
  for (let done = 0; done < sessionIds.length; ) {
    done = await slices.write((db) => inTransaction(db, 'write', () => eraseSome(db, sessionIds, done)));
  }
}

/** Answers how many of the sessions have no messages any more. */
function eraseSome(db: Store, sessionIds: readonly string[], from: number): number {
  const erase = db.prepare(`DELETE FROM messages WHERE id IN (SELECT id FROM messages
    WHERE session_id = ?1 AND NOT EXISTS (SELECT 1 FROM sessions WHERE id = ?1) LIMIT ${MESSAGES_AT_ONCE})`);
  const end = performance.now() + SLICE_MS;
  let done = from;
  do {
    if (erase.run(sessionIds[done] ?? '').changes < MESSAGES_AT_ONCE) done += 1;
  } while (done < sessionIds.length && performance.now() < end);
  return done;
}

/**
 * A text index keeps the words of deleted messages until all its parts are merged into one. Its own option
 * "secure-delete" would spare this, but the engine's SQLite can't read the index after that.
 */
export async function mergeTextIndexes(slices: Slices, isWanted: () => boolean): Promise<void> {
  const indexes = slices
    .reader()
    .prepare(`SELECT name FROM sqlite_master WHERE type = 'table' AND sql LIKE 'CREATE VIRTUAL TABLE%USING fts5%'`)
    .all()
    .map((row) => `"${String(row.name).replaceAll('"', '""')}"`);
  for (const index of indexes) {
    // A negative number begins the merging of everything; a positive one goes on with it, whatever is added meanwhile.
    let more = await slices.write((db) => merge(db, index, -MERGED_PAGES_AT_ONCE));
    while (more && isWanted())
      more = await slices.write((db) => inTransaction(db, 'write', () => mergeSome(db, index)));
  }
}

function mergeSome(db: Store, index: string): boolean {
  const end = performance.now() + SLICE_MS;
  while (merge(db, index, MERGED_PAGES_AT_ONCE)) if (performance.now() >= end) return true;
  return false;
}

/** False when there was nothing left to merge. */
function merge(db: Store, index: string, pages: number): boolean {
  const changes = () => Number(db.prepare('SELECT total_changes() AS n').get()?.n);
  const before = changes();
  db.exec(`INSERT INTO ${index} (${index}, rank) VALUES ('merge', ${pages})`);
  return changes() - before > 1;
}

/** The write-ahead log holds the pages as they were. It can be emptied only while nobody reads from it. */
export async function emptyLog(slices: Slices): Promise<void> {
  for (let attempt = 0; attempt < CHECKPOINT_ATTEMPTS; attempt++) {
    if (await slices.write((db) => db.prepare('PRAGMA wal_checkpoint(TRUNCATE)').get()?.busy === 0)) return;
    await wait(200);
  }
  throw new Error('session-store-busy');
}
