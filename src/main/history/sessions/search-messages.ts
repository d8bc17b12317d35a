import { decodeContent } from '../messages/index.ts';
import { isStructuredSql, partTextSql, structuredJsonSql } from '../sql/index.ts';
import type { Store } from '../store.ts';
import { likeSql, type SearchQuery } from './search-sessions.ts';
import { excerpt, excerptWords } from './snippet.ts';

const RANGE_MS = 5;
const FIRST_RANGE = 4000;

export interface Match {
  messageId: number;
  sessionId: string;
  timestamp: number;
  /** Made only for a message that is shown. */
  snippet: () => string;
}

type MatchRow = Omit<Match, 'snippet'>;

/** Messages that hold every word or begin of a word of the query, the newest first. */
export function* fullTextMatches(db: Store, { words }: SearchQuery): Generator<Match | undefined> {
  // So many words begin with one or two letters that the index takes long to gather them all. Beside a longer word
  // they are looked for in what that one finds; alone, they are found by the search for the text as it stands.
  const short = words.filter((word) => word.length < 3);
  const indexed = short.length < words.length ? words.filter((word) => word.length >= 3) : words;
  if (words.length === short.length && words.length < 2) return;
  const shownText = textReader(db);
  const rows = db
    .prepare(`
      SELECT m.id AS messageId, m.session_id AS sessionId, m.timestamp, ${isStructuredSql('m.content')} AS structured
      FROM messages_fts found CROSS JOIN messages m ON m.id = found.rowid
      WHERE messages_fts MATCH ? ORDER BY found.rowid DESC`)
    .iterate(indexed.map((word) => `"${word}"*`).join(' '));
  for (const { structured, ...row } of rows as Iterable<unknown> as Iterable<MatchRow & { structured: number }>) {
    const snippet = () => excerptWords(shownText(row.messageId), words);
    // The index also holds the names and the image data of a list of parts, which nobody looks for.
    const unsure = structured ? words : indexed === words ? [] : short;
    const found = unsure.every((word) => excerptWords(shownText(row.messageId), [word]) !== '');
    yield found ? { ...row, snippet } : undefined;
  }
}

/**
 * Messages whose text holds the query as it stands, the newest first. Reads a range of messages at a time and yields
 * nothing after a range without a match, so that the caller can do other things meanwhile.
 */
export function* contentMatches(db: Store, { patterns, text }: SearchQuery): Generator<Match | undefined> {
  // Text functions stop at the zero character with which a list of parts begins.
  const statement = db.prepare(`
    SELECT id AS messageId, session_id AS sessionId, timestamp FROM messages
    WHERE id > :after AND id <= :last AND (${likeSql('content', patterns)}
      OR (content < char(1) AND ${isStructuredSql('content')} AND EXISTS (
        SELECT 1 FROM json_each(${structuredJsonSql('content')}) part WHERE ${likeSql(partTextSql, patterns)})))
    ORDER BY id DESC`);
  const shownText = textReader(db);
  let last = Number(db.prepare('SELECT max(id) AS id FROM messages').get()?.id ?? 0);
  let range = FIRST_RANGE;
  while (last > 0) {
    const after = last - range;
    const begin = performance.now();
    const rows = statement.all({ ...patterns, after, last }) as unknown as MatchRow[];
    if (performance.now() - begin < RANGE_MS / 2) range *= 2;
    else if (performance.now() - begin > RANGE_MS) range = Math.ceil(range / 2);
    for (const row of rows) yield { ...row, snippet: () => excerpt(shownText(row.messageId), text) };
    yield undefined;
    last = after;
  }
}

function textReader(db: Store): (messageId: number) => string {
  const content = db.prepare('SELECT content FROM messages WHERE id = ?');
  return (id) => decodeContent(String(content.get(id)?.content ?? ''), id).text;
}
