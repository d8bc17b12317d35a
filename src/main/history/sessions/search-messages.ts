import { decodeContent } from '../messages/index.ts';
import { isStructuredSql, partTextSql, structuredJsonSql } from '../sql/index.ts';
import type { Store } from '../store.ts';
import type { SearchQuery } from './search-sessions.ts';
import { excerpt } from './snippet.ts';

const RANGE_MS = 5;
const FIRST_RANGE = 4000;

export interface Match {
  messageId: number;
  sessionId: string;
  timestamp: number;
  /** Made only for a message that is shown. */
  snippet: () => string;
}

/** Messages that hold every word or begin of a word of the query, the newest first. */
export function* fullTextMatches(db: Store, { words, text }: SearchQuery): Generator<Match | undefined> {
  if (words.length === 0) return;
  const terms = words.map((word) => `"${word}"*`).join(' ');
  const snippet = db.prepare(`SELECT snippet(messages_fts, 0, '<<', '>>', '...', 40) AS snippet
    FROM messages_fts WHERE messages_fts MATCH ? AND rowid = ?`);
  const rows = db
    .prepare(`
      SELECT m.id AS messageId, m.session_id AS sessionId, m.timestamp,
        CASE WHEN ${isStructuredSql('m.content')} THEN m.content END AS parts
      FROM messages_fts found CROSS JOIN messages m ON m.id = found.rowid
      WHERE messages_fts MATCH ? ORDER BY found.rowid DESC`)
    .iterate(terms);
  for (const row of rows as Iterable<unknown> as Iterable<Omit<Match, 'snippet'> & { parts: string | null }>) {
    const { parts, ...match } = row;
    if (parts === null) {
      yield { ...match, snippet: () => String(snippet.get(terms, match.messageId)?.snippet ?? '') };
      continue;
    }
    // The index also holds the names and the image data of a list of parts, which nobody looks for.
    const shown = decodeContent(parts, match.messageId).text;
    const holdsAll = words.every((word) => excerpt(shown, word) !== '');
    yield holdsAll ? { ...match, snippet: () => excerpt(shown, text) || excerpt(shown, words[0] ?? '') } : undefined;
  }
}

/**
 * Messages whose text holds the query as it stands, the newest first. Reads a range of messages at a time and yields
 * nothing after a range without a match, so that the caller can do other things meanwhile.
 */
export function* contentMatches(db: Store, { pattern, text }: SearchQuery): Generator<Match | undefined> {
  const isLike = (value: string) => `${value} LIKE :pattern ESCAPE '\\'`;
  // Text functions stop at the zero character with which a list of parts begins.
  const statement = db.prepare(`
    SELECT id AS messageId, session_id AS sessionId, timestamp FROM messages
    WHERE id > :after AND id <= :last AND (${isLike('content')}
      OR (content < char(1) AND ${isStructuredSql('content')} AND EXISTS (
        SELECT 1 FROM json_each(${structuredJsonSql('content')}) part WHERE ${isLike(partTextSql)})))
    ORDER BY id DESC`);
  const content = db.prepare('SELECT content FROM messages WHERE id = ?');
  let last = Number(db.prepare('SELECT max(id) AS id FROM messages').get()?.id ?? 0);
  let range = FIRST_RANGE;
  while (last > 0) {
    const after = last - range;
    const begin = performance.now();
    const rows = statement.all({ pattern, after, last }) as unknown as Omit<Match, 'snippet'>[];
    if (performance.now() - begin < RANGE_MS / 2) range *= 2;
    else if (performance.now() - begin > RANGE_MS) range = Math.ceil(range / 2);
    for (const match of rows) {
      const snippet = () => decodeSnippet(String(content.get(match.messageId)?.content ?? ''), match.messageId, text);
      yield { ...match, snippet };
    }
    yield undefined;
    last = after;
  }
}

const decodeSnippet = (content: string, messageId: number, query: string): string =>
  excerpt(decodeContent(content, messageId).text, query);
