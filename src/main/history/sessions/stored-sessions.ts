import { parseHistoryImageReferences } from '../../../shared/history/images.ts';
import {
  hasUnrecognizedSessionInitiator,
  normalizeSessionInitiatorKind,
  type SessionOrigin,
} from '../../../shared/history/sessions.ts';
import { hasTable, LISTED_SESSION_COLUMNS, sessionInitiatorColumn, tableColumns } from '../columns.ts';
import { FOLDER_TABLE } from '../folders/index.ts';
import { decodeContent } from '../messages/index.ts';
import { typedWords } from '../overlays/index.ts';
import { firstPromptsSql, lastActivitySql, listableSessionSql } from '../sql/index.ts';
import { isStoreDamaged, type Store } from '../store.ts';
import { generateTitle } from './title.ts';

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
  hasParent: boolean;
}

/** After this many rows in a row that can't be read, there is nothing more to find. */
const MAX_DAMAGED_ROWS = 5000;

/**
 * Yields nothing in place of a row that can't be read, and goes on behind it. The last activity takes as long as all
 * else together; `withActivity` false leaves it out.
 */
export function* readListableSessions(db: Store, withActivity = true): Generator<StoredSession | undefined> {
  const lastActivity = withActivity && hasMessageTimes(db) ? lastActivitySql() : 'NULL';
  const statement = db.prepare(`
    SELECT s.rowid, s.parent_session_id IS NOT NULL, s.id, ${LISTED_SESSION_COLUMNS}, ${sessionInitiatorColumn(db)},
      ${lastActivity}, ${folderColumn(db, 's')}
    FROM sessions s WHERE s.rowid > ? AND ${listableSessionSql('s')} ORDER BY s.rowid`);
  // Values are read twice as fast as named ones, which counts with thousands of rows.
  statement.setReturnArrays(true);
  for (let after = 0, damaged = 0; damaged < MAX_DAMAGED_ROWS; after++, damaged++) {
    try {
      for (const values of statement.iterate(after) as Iterable<unknown> as Iterable<SessionValues>) {
        const [rowid, parent, id, source, startedAt, messageCount, model, title, initiator, lastActivityAt, folder] =
          values;
        after = rowid;
        damaged = 0;
        const hasParent = parent === 1;
        yield { id, source, startedAt, messageCount, model, title, initiator, lastActivityAt, folder, hasParent };
      }
      return;
    } catch (error) {
      if (!isStoreDamaged(error)) throw error;
      yield undefined;
    }
  }
}

function hasMessageTimes(db: Store): boolean {
  const columns = tableColumns(db, 'messages');
  return columns.has('session_id') && columns.has('timestamp');
}

/** The number of the latest message. Each gets a higher one, even after a deletion; undefined where that isn't sure. */
export function latestMessage(db: Store): number | undefined {
  if (!hasTable(db, 'sqlite_sequence') || !hasMessageTimes(db)) return undefined;
  const row = db.prepare(`SELECT seq FROM sqlite_sequence WHERE name = 'messages'`).get();
  return row && Number(row.seq);
}

/** The sessions with messages after that one. */
export function sessionsSince(db: Store, message: number): Set<string> {
  const rows = db.prepare('SELECT session_id AS id FROM messages WHERE id > ?').all(message);
  return new Set(rows.map(({ id }) => String(id)));
}

export function lastActivities(db: Store): (sessionId: string) => number | null {
  const statement = db.prepare(`SELECT ${lastActivitySql()} AS at FROM sessions s WHERE s.id = ?`);
  return (sessionId) => (statement.get(sessionId)?.at ?? null) as number | null;
}

/** The expression for the folder that a session is bound to. */
const folderColumn = (db: Store, alias: string): string =>
  hasTable(db, FOLDER_TABLE)
    ? `(SELECT nullif(folder_path, '') FROM ${FOLDER_TABLE} WHERE session_id = ${alias}.id)`
    : 'NULL';

type SessionValues = [
  rowid: number,
  hasParent: number,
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

/** How many messages with files alone may come before the one that names a conversation. */
const WITHOUT_WORDS = 4;

/** What the user first wrote in a conversation, be it after files alone; '' when there is nothing of the kind. */
export function firstUserMessages(db: Store): (sessionId: string) => string {
  const displayKind = tableColumns(db, 'messages').has('display_kind') ? 'display_kind' : 'NULL';
  const statement = db.prepare(`SELECT id, content ${firstPromptsSql(displayKind)} LIMIT ${WITHOUT_WORDS + 1}`);
  const typedIn = typedWords(db);
  return (sessionId) => {
    for (const row of statement.iterate(sessionId)) {
      const { text } = decodeContent(String(row.content), Number(row.id));
      const words = typedIn(sessionId)(text) ?? parseHistoryImageReferences(text)?.caption ?? text;
      if (generateTitle(words, '') !== '') return words;
    }
    return '';
  };
}

/** For what came after these sessions since they were compressed: the folder of the nearest one on the way that has one. */
export function readInheritedFolders(db: Store, sessionIds: readonly string[]): Map<string, string> {
  if (sessionIds.length === 0) return new Map();
  const rows = db
    .prepare(`
      WITH RECURSIVE line(id, folder, depth) AS (
        SELECT s.id, ${folderColumn(db, 's')}, 0
        FROM json_each(?) gone JOIN sessions s ON s.id = gone.value WHERE s.end_reason = 'compression'
        UNION ALL
        SELECT child.id, ifnull(${folderColumn(db, 'child')}, line.folder), depth + 1
        FROM line JOIN sessions child ON child.parent_session_id = line.id
        WHERE depth < 64)
      SELECT id, folder FROM line WHERE depth > 0 AND folder IS NOT NULL`)
    .all(JSON.stringify(sessionIds));
  return new Map(rows.map((row) => [String(row.id), String(row.folder)]));
}
