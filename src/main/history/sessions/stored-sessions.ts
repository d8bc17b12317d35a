import { parseHistoryImageReferences } from '../../../shared/history/images.ts';
import {
  hasUnrecognizedSessionInitiator,
  normalizeSessionInitiatorKind,
  type SessionOrigin,
} from '../../../shared/history/sessions.ts';
import { hasTable, LISTED_SESSION_COLUMNS, sessionInitiatorColumn, tableColumns } from '../columns.ts';
import { FOLDER_TABLE } from '../folders/index.ts';
import { decodeContent } from '../messages/index.ts';
import { listableSessionSql, markedSql } from '../sql/index.ts';
import type { Store } from '../store.ts';

/** A conversation as the engine's store has it. */
export interface StoredSession {
  id: string;
  startedAt: number;
  source: string;
  messageCount: number;
  model: string;
  title: string | null;
  initiator: unknown;
  lastActivityAt: number | null;
  folder: string | null;
}

export function* readListableSessions(db: Store): Generator<StoredSession> {
  const columns = tableColumns(db, 'messages');
  // The index on session and time answers this with one look per session.
  const lastActivity =
    columns.has('session_id') && columns.has('timestamp')
      ? `(SELECT m.timestamp FROM messages m WHERE m.session_id = s.id AND m.timestamp > 0 AND m.timestamp < 1e999
          ORDER BY m.timestamp DESC LIMIT 1)`
      : 'NULL';
  const statement = db.prepare(`
    SELECT s.id, ${LISTED_SESSION_COLUMNS}, ${sessionInitiatorColumn(db)}, ${lastActivity}, ${folderColumn(db, 's')}
    FROM sessions s WHERE ${listableSessionSql('s')}`);
  // Values are read twice as fast as named ones, which counts with thousands of rows.
  statement.setReturnArrays(true);
  for (const values of statement.iterate() as Iterable<unknown> as Iterable<SessionValues>) {
    const [id, source, startedAt, messageCount, model, title, initiator, lastActivityAt, folder] = values;
    yield { id, source, startedAt, messageCount, model, title, initiator, lastActivityAt, folder };
  }
}

/** The expression for the folder that a session is bound to. */
const folderColumn = (db: Store, alias: string): string =>
  hasTable(db, FOLDER_TABLE)
    ? `(SELECT nullif(folder_path, '') FROM ${FOLDER_TABLE} WHERE session_id = ${alias}.id)`
    : 'NULL';

type SessionValues = [
  id: string,
  source: string,
  startedAt: number,
  messageCount: number,
  model: string,
  title: string | null,
  initiator: unknown,
  lastActivityAt: number | null,
  folder: string | null,
];

export const sessionOrigin = (source: string, initiator: unknown): SessionOrigin => ({
  source,
  initiatorKind: normalizeSessionInitiatorKind(initiator),
  ...(hasUnrecognizedSessionInitiator(initiator) && { unrecognizedInitiator: true }),
});

/** Reads what the user first wrote in a conversation, without the images; '' when there is nothing of the kind. */
export function firstUserMessages(db: Store): (sessionId: string) => string {
  const shown = tableColumns(db, 'messages').has('display_kind') ? `ifnull(display_kind, '') = ''` : '1';
  // The engine's own texts, by which it begins a compressed conversation or reports on sub-agents, are no titles.
  const statement = db.prepare(`SELECT id, content FROM messages
    WHERE session_id = ? AND role = 'user' AND content IS NOT NULL AND ${shown}
      AND content NOT LIKE '[CONTEXT COMPACTION — %' AND content NOT LIKE '[ASYNC DELEGATION BATCH COMPLETE — %'
    ORDER BY timestamp, id LIMIT 1`);
  return (sessionId) => {
    const row = statement.get(sessionId);
    if (!row) return '';
    const { text } = decodeContent(String(row.content), Number(row.id));
    return parseHistoryImageReferences(text)?.caption ?? text;
  };
}

export interface Continuation {
  id: string;
  /** The session from which the search began. */
  origin: string;
  /** The same conversation, and no branch of it. */
  same: boolean;
  /** The folder bound to the nearest session on the way that has one. */
  folder: string | null;
}

/** What came after these sessions since they were compressed. */
export function readContinuations(db: Store, sessionIds: readonly string[]): Continuation[] {
  if (sessionIds.length === 0) return [];
  const rows = db
    .prepare(`
      WITH RECURSIVE line(id, origin, same, folder, depth) AS (
        SELECT s.id, s.id, 1, ${folderColumn(db, 's')}, 0
        FROM json_each(?) gone JOIN sessions s ON s.id = gone.value WHERE s.end_reason = 'compression'
        UNION ALL
        SELECT child.id, line.origin,
          line.same AND parent.end_reason = 'compression' AND NOT ${markedSql('child', '_branched_from')},
          ifnull(${folderColumn(db, 'child')}, line.folder), depth + 1
        FROM line JOIN sessions parent ON parent.id = line.id JOIN sessions child ON child.parent_session_id = line.id
        WHERE depth < 64)
      SELECT id, origin, same, folder FROM line WHERE depth > 0`)
    .all(JSON.stringify(sessionIds));
  return rows.map((row) => ({ ...row, same: row.same === 1 })) as Continuation[];
}
