/*
 * Keeps one row for each failed or stopped turn in the given store and hands the rows back in the
 * order they were written. Writing creates or widens the table first, while loading and
 * withdrawing settle for nothing when the table isn't there. Values are checked on the way out, so
 * old or odd rows lose single fields or drop out.
 */
import type { LocalErrorRecord } from '../../../shared/history/items.ts';
import { textOf } from '../../../shared/record.ts';
import { hasTable, tableColumns } from '../columns.ts';
import { deleteRowsOfSessions } from '../own-tables.ts';
import type { Store } from '../store.ts';

const ERROR_TABLE = 'desktop_session_local_errors';
/** Tables of earlier releases lack these. */
const LATER_COLUMNS = { created_at: 'REAL', sent_at: 'REAL', outcome_unknown: 'INTEGER', stopped_at: 'REAL' };

export interface SessionLocalError extends LocalErrorRecord {
  /** Unix seconds, when known. */
  createdAt?: number;
}

/**
 * CREATE TABLE IF NOT EXISTS leaves an existing table as it is, hence the columns are compared and
 * added one by one. A second run changes nothing.
 */
export function ensureLocalErrorTable(db: Store): void {
  db.exec(`CREATE TABLE IF NOT EXISTS ${ERROR_TABLE} (
    id INTEGER PRIMARY KEY AUTOINCREMENT, session_id TEXT NOT NULL, user_content TEXT NOT NULL,
    error_text TEXT NOT NULL, created_at REAL)`);
  const columns = tableColumns(db, ERROR_TABLE);
  for (const [name, type] of Object.entries(LATER_COLUMNS)) {
    if (!columns.has(name)) db.exec(`ALTER TABLE ${ERROR_TABLE} ADD COLUMN ${name} ${type}`);
  }
}

/** Keeps a failed turn and the error that was shown for it, or that the user stopped it. */
export function persistSessionLocalError(
  db: Store,
  sessionId: string,
  { userContent, error, sentAt, outcomeUnknown, stoppedAt }: LocalErrorRecord,
): void {
  ensureLocalErrorTable(db);
  db.prepare(`INSERT INTO ${ERROR_TABLE}
    (session_id, user_content, error_text, created_at, sent_at, outcome_unknown, stopped_at)
    VALUES (?, ?, ?, ?, ?, ?, ?)`).run(
    sessionId,
    userContent,
    error,
    Date.now() / 1000,
    sentAt ?? null,
    outcomeUnknown ? 1 : 0,
    stoppedAt ?? null,
  );
}

/** Forgets what was recorded of these prompts since then, in Unix seconds. */
export function withdrawSessionLocalErrors(
  db: Store,
  sessionId: string,
  prompts: readonly string[],
  since: number,
): void {
  if (!hasTable(db, ERROR_TABLE)) return;
  // The prompts travel as one JSON parameter, so their number doesn't alter the statement, and an
  // empty list deletes nothing. Rows without a creation time stay, since NULL fails the
  // comparison.
  db.prepare(`DELETE FROM ${ERROR_TABLE} WHERE session_id = ? AND created_at >= ?
    AND user_content IN (SELECT value FROM json_each(?))`).run(sessionId, since, JSON.stringify(prompts));
}

export function loadSessionLocalErrors(db: Store, sessionId: string): SessionLocalError[] {
  if (!hasTable(db, ERROR_TABLE)) return [];
  // `outcomeUnknown` comes only with a usable `sentAt`. A row without error text survives only
  // through its `stoppedAt`.
  return db
    .prepare(`SELECT * FROM ${ERROR_TABLE} WHERE session_id = ? ORDER BY id`)
    .all(sessionId)
    .map((row) => ({
      userContent: textOf(row.user_content),
      error: textOf(row.error_text),
      ...(isPast(row.created_at) && { createdAt: row.created_at }),
      ...(isPast(row.sent_at) && { sentAt: row.sent_at, outcomeUnknown: row.outcome_unknown === 1 }),
      ...(isPast(row.stopped_at) && { stoppedAt: row.stopped_at }),
    }))
    .filter((row) => row.userContent.trim() !== '' && (row.error.trim() !== '' || row.stoppedAt !== undefined));
}

export function deleteSessionLocalErrors(db: Store, sessionIds: readonly string[]): void {
  deleteRowsOfSessions(db, ERROR_TABLE, sessionIds);
}

/**
 * NULL, zero and times ahead of this machine's clock count as unknown.
 */
const isPast = (time: unknown): time is number => typeof time === 'number' && time > 0 && time <= Date.now() / 1000;
