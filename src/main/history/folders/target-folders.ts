import { hasTable } from '../columns.ts';
import { inTransaction } from '../store.ts';
import { FOLDER_TABLE, readSessionContextFolders, writeSessionContextFolder } from './folder-table.ts';
import { assertFolderWritable, type RemoteKind, type SessionFolderScope } from './reservations.ts';
import { openTargetStore, targetExists, targetFile } from './target-store.ts';

export function getTargetSessionContextFolder(
  sessionId: string,
  scope: SessionFolderScope,
  kind: RemoteKind,
): string | null {
  return readTargetFolders([sessionId], targetFile(scope), kind).get(sessionId) || null;
}

/** No folder is stored as an empty one: a deletion must tell it from a conversation that was never seen here. */
export function setTargetSessionContextFolder(
  sessionId: string,
  folder: string | null,
  scope: SessionFolderScope,
  kind: RemoteKind,
): void {
  if (!sessionId) return;
  assertFolderWritable(sessionId, scope, kind);
  const db = openTargetStore(targetFile(scope), false, kind);
  if (!db) return;
  try {
    writeSessionContextFolder(db, sessionId, folder ?? '');
  } finally {
    db.close();
  }
}

/** All that the file knows of these sessions, cleared folders included. */
export function readTargetFolders(sessionIds: readonly string[], file: string, kind: RemoteKind): Map<string, string> {
  const db = openTargetStore(file, true, kind);
  if (!db) return new Map();
  try {
    return readSessionContextFolders(db, sessionIds, { strict: true, cleared: true });
  } finally {
    db.close();
  }
}

/** After a remote engine has deleted the conversations. */
export function clearDeletedHttpSessionContextFolders(sessionIds: readonly string[], scope: SessionFolderScope): void {
  if (!targetExists(targetFile(scope), 'http')) return;
  const db = openTargetStore(targetFile(scope), false, 'http');
  if (!db) return;
  try {
    if (!hasTable(db, FOLDER_TABLE)) return;
    const remove = db.prepare(`DELETE FROM ${FOLDER_TABLE} WHERE session_id = ?`);
    inTransaction(db, 'write', () => {
      for (const id of sessionIds) remove.run(id);
    });
  } finally {
    db.close();
  }
}
