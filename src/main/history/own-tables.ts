import { hasTable } from './columns.ts';
import type { Store } from './store.ts';

// The application keeps tables of its own beside the engine's. Each is created with its first row.

/** Whole Unix seconds. */
export const NOW = `CAST(strftime('%s', 'now') AS REAL)`;

/** Deletes what one of these tables has of a session. */
export function deleteRowsOfSession(db: Store, table: string, sessionId: string): void {
  if (hasTable(db, table)) db.prepare(`DELETE FROM ${table} WHERE session_id = ?`).run(sessionId);
}
