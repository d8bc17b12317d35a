import { deleteRowsOfSessions } from '../own-tables.ts';
import { getDbConnection, type Store } from '../store.ts';
import { keepInStore } from '../when-free.ts';
import { FOLDER_TABLE, readSessionContextFolders, writeSessionContextFolder } from './folder-table.ts';
import { assertFolderWritable } from './reservations.ts';

/** The folder that a conversation of the local engine works in. */
export function getSessionContextFolder(sessionId: string, profile?: string): string | null {
  return getSessionContextFolders([sessionId], profile).get(sessionId) ?? null;
}

function getSessionContextFolders(sessionIds: readonly string[], profile?: string): Map<string, string> {
  const db = sessionIds.length > 0 ? getDbConnection(true, profile) : null;
  return db ? readSessionContextFolders(db, sessionIds) : new Map();
}

/** Binds a conversation to a folder, or to none. Does nothing where there is no store. */
export async function setSessionContextFolder(
  sessionId: string,
  folder: string | null,
  profile: string,
): Promise<void> {
  if (!sessionId) return;
  assertFolderWritable(sessionId);
  await keepInStore(profile, (db) => {
    assertFolderWritable(sessionId); // A deletion may have begun meanwhile.
    if (folder) writeSessionContextFolder(db, sessionId, folder);
    else deleteRowsOfSessions(db, FOLDER_TABLE, [sessionId]);
  });
}

/** Binds a session to the folder of the one that it goes on with, unless it was deleted or bound meanwhile. */
export function writeInheritedFolder(db: Store, sessionId: string, folder: string): void {
  assertFolderWritable(sessionId);
  const isStored = db.prepare('SELECT 1 FROM sessions WHERE id = ?').get(sessionId);
  if (isStored && readSessionContextFolders(db, [sessionId]).size === 0)
    writeSessionContextFolder(db, sessionId, folder);
}

/** Part of a conversation's deletion. */
export function deleteSessionContextFolders(db: Store, sessionIds: readonly string[]): void {
  for (const id of sessionIds) assertFolderWritable(id);
  deleteRowsOfSessions(db, FOLDER_TABLE, sessionIds);
}
