/*
 * Lists the folders used last, newest first, for the local engine or for a remote one. Both ways
 * share one query and one rule for the limit, but only the local list is filled up from sessions
 * when the table gives too few.
 */
import type { CachedSession } from '../../../shared/history/sessions.ts';
import { hasTable } from '../columns.ts';
import { getDbConnection, type Store } from '../store.ts';
import { FOLDER_TABLE } from './folder-table.ts';
import type { RemoteKind, SessionFolderScope } from './reservations.ts';
import { openTargetStore, targetFile } from './target-store.ts';

/** The folders used last, filled up with those of the latest conversations. */
export function getRecentSessionContextFolders(
  limit: unknown,
  latestSessions: readonly CachedSession[],
  profile: string,
): string[] {
  const count = wantedCount(limit);
  const folders = new Set(readRecentFolders(getDbConnection(true, profile), count));
  if (folders.size >= count) return [...folders];
  // A set keeps the order of insertion and ignores repeats. For a count of 3, stored `/a` and `/b`
  // with sessions in `/b` and `/c` give `/a`, `/b`, `/c`.
  for (const { contextFolder } of latestSessions) {
    if (contextFolder) folders.add(contextFolder);
    if (folders.size >= count) break;
  }
  return [...folders];
}

/** The folders used last on a remote engine's machine. */
export function getRecentTargetFolders(limit: unknown, scope: SessionFolderScope, kind: RemoteKind): string[] {
  const db = openTargetStore(targetFile(scope), true, kind);
  try {
    return readRecentFolders(db, wantedCount(limit));
  } finally {
    db?.close();
  }
}

/**
 * Fractions round up, so 2.5 asks for 3; zero, negative numbers, NaN and other types give 20.
 */
const wantedCount = (limit: unknown): number => (typeof limit === 'number' && limit > 0 ? Math.ceil(limit) : 20);

function readRecentFolders(db: Store | null, limit: number): string[] {
  if (!db || !hasTable(db, FOLDER_TABLE)) return [];
  // Cleared folders are left out. A folder shared by several sessions appears once, placed by its
  // latest use.
  return db
    .prepare(`SELECT folder_path AS folder FROM ${FOLDER_TABLE} WHERE folder_path <> ''
      GROUP BY folder_path ORDER BY max(updated_at) DESC LIMIT ?`)
    .all(limit)
    .map((row) => String(row.folder));
}
