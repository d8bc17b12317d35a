/*
 * Holds the one table that binds sessions to folders, with the same layout for local stores and
 * for the files of remote engines. Writing creates the table first, while reading treats a missing
 * table as no bindings.
 */
import { hasTable } from '../columns.ts';
import { NOW } from '../own-tables.ts';
import type { Store } from '../store.ts';

export const FOLDER_TABLE = 'desktop_session_context_folders';

export function ensureFolderTable(db: Store): void {
  db.exec(`CREATE TABLE IF NOT EXISTS ${FOLDER_TABLE} (
    session_id TEXT PRIMARY KEY, folder_path TEXT NOT NULL, updated_at REAL NOT NULL DEFAULT (${NOW}))`);
}

export function writeSessionContextFolder(db: Store, sessionId: string, folder: string): void {
  ensureFolderTable(db);
  // A session has one row, so binding it again replaces the folder and renews the time that recent
  // folders are sorted by.
  db.prepare(`INSERT INTO ${FOLDER_TABLE} (session_id, folder_path, updated_at) VALUES (?, ?, ${NOW})
    ON CONFLICT (session_id) DO UPDATE SET folder_path = excluded.folder_path, updated_at = ${NOW}`).run(
    sessionId,
    folder,
  );
}

/**
 * The folders of these sessions. `strict` is for deletion: a value that is no path fails. `cleared` also gives the
 * sessions that are known to have no folder, with an empty text.
 */
export function readSessionContextFolders(
  db: Store,
  sessionIds: readonly string[],
  { strict = false, cleared = false } = {},
): Map<string, string> {
  const folders = new Map<string, string>();
  if (sessionIds.length === 0 || !hasTable(db, FOLDER_TABLE)) return folders;
  const rows = db
    .prepare(`SELECT session_id, folder_path FROM ${FOLDER_TABLE} WHERE session_id IN (SELECT value FROM json_each(?))`)
    .all(JSON.stringify(sessionIds));
  for (const { session_id: id, folder_path: folder } of rows) {
    // With `strict`, blanks such as `'  '` throw, and so does `''` unless `cleared` allows it.
    // Without `strict`, `'  '` is still returned as a folder.
    const isKnown = typeof folder === 'string' && (folder.trim() !== '' || (cleared && folder === ''));
    if (strict && !isKnown) throw new Error('session-deletion-ownership-unavailable');
    if (typeof folder === 'string' && (folder !== '' || cleared)) folders.set(String(id), folder);
  }
  return folders;
}
