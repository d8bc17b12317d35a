import { hasTable } from '../columns.ts';
import { deleteRowsOfSessions } from '../own-tables.ts';
import type { Store } from '../store.ts';

/**
 * Deleted sessions of which something may be left on the disk. Written with the deletion itself, so that a process that
 * ends at once after it leaves word of the rest.
 */
const TABLE = 'desktop_unfinished_deletions';

export const ensureUnfinishedTable = (db: Store): void =>
  db.exec(`CREATE TABLE IF NOT EXISTS ${TABLE} (session_id TEXT PRIMARY KEY)`);

export function noteDeletedSessions(db: Store, sessionIds: readonly string[]): void {
  ensureUnfinishedTable(db);
  db.prepare(`INSERT OR IGNORE INTO ${TABLE} (session_id) SELECT value FROM json_each(?)`).run(
    JSON.stringify(sessionIds),
  );
}

/** Leaves out a session that is back, as after an import. */
export function readDeletedSessions(db: Store): string[] {
  if (!hasTable(db, TABLE)) return [];
  return db
    .prepare(`SELECT session_id FROM ${TABLE} WHERE NOT EXISTS (SELECT 1 FROM sessions WHERE id = session_id)`)
    .all()
    .map((row) => String(row.session_id));
}

export function forgetDeletedSessions(db: Store, sessionIds: readonly string[]): void {
  deleteRowsOfSessions(db, TABLE, sessionIds);
}
