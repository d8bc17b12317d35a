import type { CachedSession } from '../../../shared/history/sessions.ts';
import { hasTable } from '../columns.ts';
import { getDbConnection } from '../store.ts';
import { FOLDER_TABLE } from './folder-table.ts';

/** The folders used last, filled up with those of the latest conversations. */
export function getRecentSessionContextFolders(limit: unknown, latestSessions: readonly CachedSession[]): string[] {
  const count = typeof limit === 'number' && limit > 0 ? Math.ceil(limit) : 20;
  const folders = new Set(readRecentFolders(count));
  if (folders.size >= count) return [...folders];
  for (const { contextFolder } of latestSessions) {
    if (contextFolder) folders.add(contextFolder);
    if (folders.size >= count) break;
  }
  return [...folders];
}

function readRecentFolders(limit: number): string[] {
  const db = getDbConnection();
  if (!db || !hasTable(db, FOLDER_TABLE)) return [];
  return db
    .prepare(`SELECT folder_path AS folder FROM ${FOLDER_TABLE} WHERE folder_path <> ''
      GROUP BY folder_path ORDER BY max(updated_at) DESC LIMIT ?`)
    .all(limit)
    .map((row) => String(row.folder));
}
