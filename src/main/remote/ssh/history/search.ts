/*
 * Searches the conversations of an SSH host with one SQL query that runs there. The scope shapes
 * the text of the query, while the pattern and the limit travel as its input. `sshSearchSessions`
 * renames the columns that come back and fills in a missing message count.
 */
import {
  normalizeSessionInitiatorKind,
  type SessionSearchResult,
  type SessionSearchScope,
} from '../../../../shared/history/sessions.ts';
import { historySql, LISTED_SESSION_COLUMNS } from '../../../history/index.ts';
import { readSshArchive, type SshArchive } from './archive.ts';
import { literal, readingStore } from './program.ts';

const MOST_HITS = 5000;
const { CONVERSATION_SQL, CONVERSATION_TITLE_SQL, SPOKEN_CONTENT_SQL } = historySql;
/**
 * Serves both the filter and the snippet, so a session found by a message shows its earliest
 * matching one. One found by its title or id alone shows the title, or "Session " and the last six
 * characters of its id.
 */
const MATCHING = `FROM messages m WHERE m.session_id IN ${CONVERSATION_SQL} AND ${SPOKEN_CONTENT_SQL} LIKE :pattern`;

/** Sorted first (the inner limit keeps it so), so that no message is read once there are hits enough. */
const searchSql = (scope?: SessionSearchScope): string => `
  SELECT s.id AS sessionId, ${LISTED_SESSION_COLUMNS}, ${CONVERSATION_TITLE_SQL} AS name, s.initiator_kind AS initiator,
    substr(coalesce((SELECT ${SPOKEN_CONTENT_SQL} ${MATCHING} ORDER BY m.timestamp, m.id LIMIT 1),
      ${CONVERSATION_TITLE_SQL}, 'Session ' || substr(s.id, -6)), 1, 500) AS snippet
  FROM (SELECT s.id FROM sessions s WHERE ${historySql.sessionSearchScopeSql(scope, 's.initiator_kind')}
    ORDER BY s.started_at DESC LIMIT -1) newest
  CROSS JOIN sessions s ON s.id = newest.id
  WHERE ${historySql.listableSessionSql('s')}
    AND (${CONVERSATION_TITLE_SQL} LIKE :pattern OR s.id LIKE :pattern OR EXISTS (SELECT 1 ${MATCHING}))
  LIMIT :limit`;

type Row = Omit<SessionSearchResult, 'initiatorKind' | 'messageCount'> & {
  name: string | null;
  initiator: unknown;
  messageCount: number | null;
};

/** The conversations whose title, id or messages hold the text, also from before a compression; the newest first. "%" and "_" in it are wildcards. */
export async function sshSearchSessions(
  archive: SshArchive,
  query: string,
  limit: number,
  scope?: SessionSearchScope,
): Promise<SessionSearchResult[]> {
  // `LIKE` ignores the case of ASCII letters, and an empty query gives the pattern "%%", which any
  // text matches.
  const program = `${readingStore('[]')}\nanswer(db.execute(${literal(searchSql(scope))}, asked).fetchall())`;
  const rows = await readSshArchive<Row[]>(archive, program, {
    pattern: `%${query}%`,
    limit: Math.min(limit, MOST_HITS),
  });
  return rows.map(({ initiator, messageCount, name, ...row }) => {
    const initiatorKind = normalizeSessionInitiatorKind(initiator);
    return { ...row, title: name, messageCount: messageCount ?? 0, ...(initiatorKind && { initiatorKind }) };
  });
}
