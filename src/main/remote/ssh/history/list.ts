/*
 * Reads the session lists of an SSH host: Python programs run SQL there, and the rows that come
 * back are shaped here. Both programs share a head whose `named` gives untitled rows what a name
 * can be made of. `readPage` gathers a page in batches for both lists, while `sshFollowSessions`
 * looks up given ids with a program of its own. Title fallbacks are applied in `cachedIn`;
 * `sshListSessions` passes the stored title on as it is.
 */
import { parseHistoryImageReferences } from '../../../../shared/history/images.ts';
import type {
  CachedSession,
  FollowedSession,
  SessionListScope,
  SessionSummary,
} from '../../../../shared/history/sessions.ts';
import {
  generateTitle,
  historySql,
  LISTED_SESSION_COLUMNS,
  loadProfileSessionBackgroundTaskIds,
  namesAfterTypedWords,
  sessionOrigin,
  wholeCount,
} from '../../../history/index.ts';
import { readSshArchive, type SshArchive } from './archive.ts';
import { literal, readingStore } from './program.ts';

const { isStructuredSql, listableSessionSql, partTextSql, structuredJsonSql } = historySql;

const MOST_ROWS = 200;
const LAST_ACTIVITY = historySql.lastActivitySql('main.messages');
const COLUMNS = `s.id AS id, ${LISTED_SESSION_COLUMNS}, s.initiator_kind AS initiator, CAST(s.ended_at AS REAL) AS endedAt,
  ${LAST_ACTIVITY} AS lastActivityAt`;

/** Sorted first (the inner limit keeps it so), so that only the sessions up to the page's end are looked at closely. */
const pageSql = (scope?: SessionListScope): string => `
  SELECT ${COLUMNS} FROM (
    SELECT s.id FROM sessions s
    WHERE ${historySql.sessionListScopeSql(scope)} AND s.id NOT IN (SELECT value FROM json_each(:hidden))
    ORDER BY ifnull(${LAST_ACTIVITY}, s.started_at) DESC, s.started_at DESC, s.id DESC LIMIT -1) newest
  CROSS JOIN sessions s ON s.id = newest.id
  WHERE ${listableSessionSql('s')} LIMIT :limit OFFSET :offset`;

/**
 * Takes one session id. Structured content gives its text parts joined by blanks; when no row
 * comes back, `named` leaves `words` unset.
 */
const FIRST_WORDS_SQL = `
  SELECT substr(CASE WHEN ${isStructuredSql('content')}
    THEN (SELECT group_concat(${partTextSql}, ' ') FROM json_each(${structuredJsonSql('content')}) part)
    ELSE content END, 1, 2000) AS words ${historySql.firstPromptsSql('display_kind')} LIMIT 1`;

/** What a session without a title may be called: as it was before it was compressed, or by its first words. */
const WITH_NAMES = `${readingStore('[]')}
def named(row):
    if not row["title"]:
        earlier = db.execute(${literal(historySql.EARLIER_SEGMENTS_SQL)}, [row["id"]]).fetchall()
        row["earlierTitle"] = next((segment["title"] for segment in earlier if segment["title"]), None)
        row["firstId"] = (earlier or [row])[-1]["id"]
        row.update(db.execute(${literal(FIRST_WORDS_SQL)}, [row["firstId"]]).fetchone() or {})
    return row
`;

const listProgram = (scope?: SessionListScope): string => `${WITH_NAMES}
answer([named(row) for row in db.execute(${literal(pageSql(scope))}, asked).fetchall()])
`;

/**
 * Goes from each id to the latest segment of its conversation and answers pairs of both, in the
 * order asked. An id whose latest segment isn't listable is left out, so the answer may be shorter
 * than `ids`.
 */
const FOLLOW_PROGRAM = `${WITH_NAMES}
found = []
for id in asked["ids"]:
    latest = db.execute(${literal(historySql.LATEST_SEGMENT_SQL)}, [id]).fetchone()["id"]
    row = db.execute(${literal(`SELECT ${COLUMNS} FROM sessions s WHERE s.id = ? AND ${listableSessionSql('s')}`)}, [latest]).fetchone()
    if row:
        found.append([id, named(row)])
answer(found)
`;

/**
 * `earlierTitle`, `firstId` and `words` come just with rows that have no title of their own.
 */
interface Row extends Pick<SessionSummary, 'id' | 'source' | 'startedAt' | 'endedAt' | 'model' | 'title'> {
  initiator: unknown;
  messageCount: number | null;
  lastActivityAt: number | null;
  earlierTitle?: string | null;
  /** The session in which the conversation began. */
  firstId?: string;
  words?: string | null;
}

interface ListPage {
  limit: number;
  offset?: number;
  scope?: SessionListScope;
}

/** The store itself leaves out other scopes and background tasks: a late page then costs no more journeys than the first. */
async function readPage(archive: SshArchive, page: ListPage): Promise<Row[]> {
  const [size, from] = [wholeCount(page.limit), wholeCount(page.offset ?? 0)];
  // One JSON text, since the SQL unpacks it with `json_each`: a single parameter then holds
  // however many ids.
  const hidden = JSON.stringify([...loadProfileSessionBackgroundTaskIds(archive.profile)]);
  // Each batch reads its own snapshot, so a session that moves down the list between two of them
  // can come twice. The map keeps it once, at its first place with its latest values.
  const rows = new Map<string, Row>();
  // A size of 450 takes runs of 200, 200 and 50 rows, at offsets 0, 200 and 400 past `from`; a
  // size of 0 asks the host nothing.
  for (let read = 0; read < size; read += MOST_ROWS) {
    const limit = Math.min(MOST_ROWS, size - read);
    const batch = await readSshArchive<Row[]>(archive, listProgram(page.scope), { limit, offset: from + read, hidden });
    for (const row of batch) rows.set(row.id, row);
    if (batch.length < limit) break;
  }
  // A task may have begun meanwhile.
  const isStale = [...loadProfileSessionBackgroundTaskIds(archive.profile)].some((id) => rows.has(id));
  // Dropping the stale rows here would leave the page short, so it is read again with the new
  // hidden ids.
  return isStale ? readPage(archive, page) : [...rows.values()];
}

const listed = (row: Row) => ({
  id: row.id,
  startedAt: row.startedAt,
  ...(row.lastActivityAt !== null && { lastActivityAt: row.lastActivityAt }),
  ...sessionOrigin(row.source, row.initiator),
  messageCount: row.messageCount ?? 0,
  model: row.model,
});

function cachedIn(profile: string): (row: Row) => CachedSession {
  const nameAfterTyped = namesAfterTypedWords(profile);
  return (row) => {
    const words = parseHistoryImageReferences(row.words ?? '')?.caption ?? row.words ?? '';
    // The words come from the session that began the conversation, so the name is looked up by
    // that id too.
    const name = nameAfterTyped(row.firstId ?? row.id, generateTitle(words, row.id));
    // With `||` an empty title falls through as a missing one does.
    return { ...listed(row), title: row.title || row.earlierTitle || name, contextFolder: null };
  };
}

/** By their last activity, the latest first. */
export const sshListSessions = async (archive: SshArchive, page: ListPage): Promise<SessionSummary[]> =>
  (await readPage(archive, page)).map((row) => ({
    ...listed(row),
    endedAt: row.endedAt,
    title: row.title,
    preview: '',
  }));

export const sshListCachedSessions = async (archive: SshArchive, page: ListPage): Promise<CachedSession[]> =>
  (await readPage(archive, page)).map(cachedIn(archive.profile));

/** The conversations that these sessions belong to, wherever they stand in the list. */
export async function sshFollowSessions(archive: SshArchive, ids: readonly string[]): Promise<FollowedSession[]> {
  const found = await readSshArchive<[string, Row][]>(archive, FOLLOW_PROGRAM, { ids });
  const cached = cachedIn(archive.profile);
  return found.map(([askedId, row]) => ({ askedId, session: cached(row) }));
}
