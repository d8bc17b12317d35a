import type { Store } from './store.ts';

// The engine may be upgraded while the application runs, so the schema is asked for every time.

export function hasTable(db: Store, name: string): boolean {
  return db.prepare(`SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?`).get(name) !== undefined;
}

export function tableColumns(db: Store, table: string): Set<string> {
  const rows = db.prepare('SELECT name FROM pragma_table_info(?)').all(table) as { name: string }[];
  return new Set(rows.map((row) => row.name));
}

/**
 * What every list tells of a session, in a query whose sessions alias is `s`. A damaged value is read as one of the
 * right type, since a single one could otherwise fail the list of all conversations.
 */
export const LISTED_SESSION_COLUMNS = `CAST(s.source AS TEXT) AS source, CAST(s.started_at AS REAL) AS startedAt,
  CAST(s.message_count AS REAL) AS messageCount, CAST(ifnull(s.model, '') AS TEXT) AS model,
  CAST(s.title AS TEXT) AS title`;

/** The expression for who started a session, in a query whose sessions alias is `s`. */
export function sessionInitiatorColumn(db: Store): string {
  return tableColumns(db, 'sessions').has('initiator_kind') ? 's.initiator_kind' : 'NULL';
}
