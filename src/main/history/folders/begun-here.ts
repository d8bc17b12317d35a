/*
 * Keeps, in a small database per HTTP engine and profile, the ids of conversations that were begun
 * from this application. Noting creates the table when needed, reading gives the ids as a set, and
 * forgetting removes them. Each call opens the file and closes it again, so no connection is
 * shared between them.
 */
import type { ConnectionConfig } from '../../../shared/engine/connection.ts';
import { hasTable } from '../columns.ts';
import { inTransaction } from '../store.ts';
import type { SessionFolderScope } from './reservations.ts';
import { httpSessionFolderScope } from './target-scope.ts';
import { openTargetStore, targetExists, targetFile } from './target-store.ts';

const BEGUN_TABLE = 'desktop_begun_sessions';

/** Unlike its folders, these stay an engine's own whichever way its chats take. */
const engineScope = (connection: ConnectionConfig, profile: string): SessionFolderScope =>
  httpSessionFolderScope({ ...connection, remoteChatTransport: 'legacy' }, profile);

/** Notes that the user began these conversations here, of an engine behind an address. */
export function noteBegunHere(sessionIds: readonly string[], connection: ConnectionConfig, profile: string): void {
  // `engineScope` sets a transport other than `auto`, so two connections that differ only in
  // transport lead to the same file.
  const db = openTargetStore(targetFile(engineScope(connection, profile)), false, 'http');
  if (!db) return;
  try {
    db.exec(`CREATE TABLE IF NOT EXISTS ${BEGUN_TABLE} (session_id TEXT PRIMARY KEY)`);
    // An id that was noted before keeps its one row and doesn't fail the rest.
    const note = db.prepare(`INSERT OR IGNORE INTO ${BEGUN_TABLE} (session_id) VALUES (?)`);
    // Either all of the ids are noted or, on an error, none.
    inTransaction(db, 'write', () => {
      for (const id of sessionIds) note.run(id);
    });
  } finally {
    db.close();
  }
}

export function readBegunHere(connection: ConnectionConfig, profile: string): Set<string> {
  const db = openTargetStore(targetFile(engineScope(connection, profile)), true, 'http');
  try {
    // No file and no table both mean that nothing was begun here yet.
    if (!db || !hasTable(db, BEGUN_TABLE)) return new Set();
    return new Set(
      db
        .prepare(`SELECT session_id FROM ${BEGUN_TABLE}`)
        .all()
        .map((row) => String(row.session_id)),
    );
  } finally {
    db?.close();
  }
}

/** After the engine has deleted them. */
export function forgetBegunHere(sessionIds: readonly string[], connection: ConnectionConfig, profile: string): void {
  const file = targetFile(engineScope(connection, profile));
  // Forgetting must not be what first makes a file for this engine.
  if (!targetExists(file, 'http')) return;
  const db = openTargetStore(file, false, 'http');
  if (!db) return;
  try {
    if (!hasTable(db, BEGUN_TABLE)) return;
    // The ids travel as one JSON text, so a single parameter serves a list of any length.
    db.prepare(`DELETE FROM ${BEGUN_TABLE} WHERE session_id IN (SELECT value FROM json_each(?))`).run(
      JSON.stringify(sessionIds),
    );
  } finally {
    db.close();
  }
}
