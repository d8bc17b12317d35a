import { hasTable } from '../columns.ts';
import { deleteProfileSessionBackgroundExchanges } from '../overlays/index.ts';
import { getDbConnection, type Store } from '../store.ts';

/**
 * Deleted sessions of which something may be left outside the store. Written with the deletion itself, so that a
 * process that ends at once after it leaves word of the rest.
 */
const TABLE = 'desktop_unfinished_deletions';

/** Part of a conversation's deletion. */
export function noteDeletedSessions(db: Store, sessionIds: readonly string[]): void {
  db.exec(`CREATE TABLE IF NOT EXISTS ${TABLE} (session_id TEXT PRIMARY KEY)`);
  const note = db.prepare(`INSERT OR IGNORE INTO ${TABLE} (session_id) VALUES (?)`);
  for (const id of sessionIds) note.run(id);
}

/** Deletes what is left of deleted sessions; costs next to nothing when there is nothing left. */
export function finishDeletions(profile: string): void {
  const db = getDbConnection(true, profile);
  if (!db || !hasTable(db, TABLE)) return;
  const ids = db
    .prepare(`SELECT session_id FROM ${TABLE}`)
    .all()
    .map((row) => String(row.session_id));
  if (ids.length === 0) return;
  deleteProfileSessionBackgroundExchanges(ids, profile);
  try {
    getDbConnection(false, profile)
      ?.prepare(`DELETE FROM ${TABLE} WHERE session_id IN (SELECT value FROM json_each(?))`)
      .run(JSON.stringify(ids));
  } catch (error) {
    // The engine is writing. Everything is deleted; only this word of it waits for the next time.
    console.warn('[sessions] deletion noted for longer:', error);
  }
}
