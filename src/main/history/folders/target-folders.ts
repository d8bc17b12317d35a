import { lstatSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { profileHome } from '../../profile-paths/index.ts';
import { hasTable } from '../columns.ts';
import { inTransaction, openDatabase, type Store } from '../store.ts';
import { FOLDER_TABLE, readSessionContextFolders, writeSessionContextFolder } from './folder-table.ts';
import { assertFolderWritable, type RemoteKind, type SessionFolderScope } from './reservations.ts';

const targetFile = (scope: SessionFolderScope): string => `target-${scope.key}.db`;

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
  const db = openTargetFolderDb(targetFile(scope), false, kind);
  if (!db) return;
  try {
    writeSessionContextFolder(db, sessionId, folder ?? '');
  } finally {
    db.close();
  }
}

/** All that the file knows of these sessions, cleared folders included. */
export function readTargetFolders(sessionIds: readonly string[], file: string, kind: RemoteKind): Map<string, string> {
  const db = openTargetFolderDb(file, true, kind);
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
  const db = openTargetFolderDb(targetFile(scope), false, 'http');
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

/** Null when it is to be read and doesn't exist. Close it after use. */
function openTargetFolderDb(file: string, readOnly: boolean, kind: RemoteKind): Store | null {
  const exists = targetExists(file, kind);
  if (readOnly && !exists) return null;
  if (!readOnly) mkdirSync(targetDirectory(kind), { recursive: true, mode: 0o700 });
  return openDatabase(join(targetDirectory(kind), file), readOnly ? 'ro' : 'rwc');
}

const targetDirectory = (kind: RemoteKind): string => join(profileHome(), 'desktop', `${kind}-session-folders`);

const targetExists = (file: string, kind: RemoteKind): boolean => isOwnFile(join(targetDirectory(kind), file));

/** False when nothing is there. Anything but a file, a link included, may lead to somebody else's data. */
export function isOwnFile(path: string): boolean {
  const stat = lstatSync(path, { throwIfNoEntry: false });
  if (stat && !stat.isFile()) throw new Error('session-deletion-ownership-unavailable');
  return stat !== undefined;
}
