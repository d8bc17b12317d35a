import { tableColumns } from '../columns.ts';
import { deleteSessionContextFolders } from '../folders/index.ts';
import { deletePromptImageAttachments } from '../images/index.ts';
import { deleteSessionOverlays, handOnTypedWords } from '../overlays/index.ts';
import { deleteRowsOfSessions } from '../own-tables.ts';
import { HELPER_SESSIONS_SQL } from '../sql/index.ts';
import type { Store } from '../store.ts';

/** The sessions in which sub-agents and tools worked for these. */
export function readHelperSessions(db: Store, sessionIds: readonly string[]): string[] {
  const columns = tableColumns(db, 'sessions');
  if (!['parent_session_id', 'source', 'model_config'].every((column) => columns.has(column))) return [];
  return db
    .prepare(HELPER_SESSIONS_SQL)
    .all(JSON.stringify(sessionIds))
    .map((row) => String(row.id));
}

/**
 * Deletes sessions with all that the application keeps for them in the store, so that nothing lists or finds them any
 * more. Their messages, which take far longer, are left to the eraser. Branches stay, as conversations of their own.
 */
export function deleteSessionRows(db: Store, sessionIds: readonly string[]): void {
  deleteSessionContextFolders(db, sessionIds);
  deletePromptImageAttachments(db, sessionIds);
  if (tableColumns(db, 'sessions').has('parent_session_id')) handOnTypedWords(db, sessionIds);
  deleteSessionOverlays(db, sessionIds);
  deleteRowsOfSessions(db, 'desktop_session_model_overrides', sessionIds);
  const ids = JSON.stringify(sessionIds);
  db.prepare('DELETE FROM sessions WHERE id IN (SELECT value FROM json_each(?))').run(ids);
  if (db.prepare('SELECT 1 FROM json_each(?) gone JOIN sessions s ON s.id = gone.value').get(ids)) {
    throw new Error('session-deletion-scope-changed');
  }
  if (!tableColumns(db, 'sessions').has('parent_session_id')) return;
  db.prepare(`UPDATE sessions SET parent_session_id = NULL
    WHERE parent_session_id IN (SELECT value FROM json_each(?))`).run(ids);
}
