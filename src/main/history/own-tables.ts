import { hasTable } from './columns.ts';
import type { Store } from './store.ts';

// The application keeps tables of its own beside the engine's. Each is created with its first row.

/** Whole Unix seconds. */
export const NOW = `CAST(strftime('%s', 'now') AS REAL)`;

/** Deletes what one of these tables has of these sessions. */
export function deleteRowsOfSessions(db: Store, table: string, sessionIds: readonly string[]): void {
  if (!hasTable(db, table)) return;
  db.prepare(`DELETE FROM ${table} WHERE session_id IN (SELECT value FROM json_each(?))`).run(
    JSON.stringify(sessionIds),
  );
}
