import type { LocalErrorRecord } from '../../../shared/history/items.ts';
import { hasTable, tableColumns } from '../columns.ts';
import { text } from '../json.ts';
import { deleteRowsOfSession } from '../own-tables.ts';
import { getDbConnection, inTransaction, type Store } from '../store.ts';

const ERROR_TABLE = 'desktop_session_local_errors';

export interface SessionLocalError extends LocalErrorRecord {
  /** Unix seconds, when known. */
  createdAt?: number;
}

/** Keeps a failed turn and the error that was shown for it. */
export function persistSessionLocalError(
  sessionId: string,
  error: string,
  userContent: string,
  profile?: string,
): void {
  const db = getDbConnection(false, profile);
  if (!db) throw new Error('session-store-unavailable');
  inTransaction(db, 'write', () => {
    db.exec(`CREATE TABLE IF NOT EXISTS ${ERROR_TABLE} (
      id INTEGER PRIMARY KEY AUTOINCREMENT, session_id TEXT NOT NULL, user_content TEXT NOT NULL,
      error_text TEXT NOT NULL, created_at REAL)`);
    db.prepare(`INSERT INTO ${ERROR_TABLE} (session_id, user_content, error_text, created_at) VALUES (?, ?, ?, ?)`).run(
      sessionId,
      userContent,
      error,
      Date.now() / 1000,
    );
  });
}

export function loadSessionLocalErrors(db: Store, sessionId: string): SessionLocalError[] {
  if (!hasTable(db, ERROR_TABLE)) return [];
  const createdAt = tableColumns(db, ERROR_TABLE).has('created_at') ? 'created_at' : 'NULL';
  return db
    .prepare(`SELECT user_content, error_text, ${createdAt} AS created_at FROM ${ERROR_TABLE}
      WHERE session_id = ? ORDER BY id`)
    .all(sessionId)
    .map((row) => ({
      userContent: text(row.user_content),
      error: text(row.error_text),
      ...(isPast(row.created_at) && { createdAt: row.created_at }),
    }))
    .filter((row) => row.userContent.trim() !== '' && row.error.trim() !== '');
}

export function deleteSessionLocalErrors(db: Store, sessionId: string): void {
  deleteRowsOfSession(db, ERROR_TABLE, sessionId);
}

const isPast = (time: unknown): time is number => typeof time === 'number' && time > 0 && time <= Date.now() / 1000;
