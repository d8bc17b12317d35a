import { decodeContent } from '../messages/index.ts';
import { isStructuredSql, partTextSql, structuredJsonSql } from '../sql/index.ts';
import type { Store } from '../store.ts';
import { likePatterns, likeSql, type SearchQuery } from './search-sessions.ts';
import { isShownOtherwiseSql, shownText } from './shown-text.ts';
import { excerpt, excerptWords, isTelling, isUnspaced } from './snippet.ts';

const RANGE_MS = 5;
const FIRST_RANGE = 4000;

export interface Match {
  messageId: number;
  sessionId: string;
  timestamp: number;
  /** Made only for a message that is shown. */
  snippet: () => string;
}

/** Hears why some messages could not be read, and throws unless the search may go on without them. */
type PassOver = (error: unknown) => void;

interface MatchRow extends Omit<Match, 'snippet'> {
  /** What was found may stand in what the chat doesn't show. */
  unsure: number | null;
}

/** Messages that hold every word or begin of a word of the query, the newest first. For a store with a text index. */
export function* wordMatches(db: Store, { words }: SearchQuery, passOver: PassOver): Generator<Match | undefined> {
  // So many words begin with one or two letters that the index would take long to gather them all. And it takes a whole
  // sentence for one word where there are no blanks.
  const isIndexed = (word: string) => isTelling(word) && !isUnspaced(word);
  const indexed = words.filter(isIndexed);
  const others = words.filter((word) => !isIndexed(word));
  if (indexed.length === 0 && others.length < 2) return; // The text as it stands is looked for in any case.
  const rows = indexed.length > 0 ? readIndex(db, indexed) : scanMessages(db, others, passOver);
  const read = textReader(db);
  for (const row of rows) {
    const unsure = row?.unsure ? words : others;
    const found = row && unsure.every((word) => excerptWords(read(row.messageId), [word]) !== '');
    yield found ? { ...row, snippet: () => excerptWords(read(row.messageId), words) } : undefined;
  }
}

/** Messages whose text holds the query as it stands, the newest first. */
export function* contentMatches(db: Store, { text }: SearchQuery, passOver: PassOver): Generator<Match | undefined> {
  const read = textReader(db);
  for (const row of scanMessages(db, [text], passOver)) {
    const snippet = () => (row ? excerpt(read(row.messageId), text) : '');
    yield row && (!row.unsure || snippet() !== '') ? { ...row, snippet } : undefined;
  }
}

/** The index also holds the names and the image data of a list of parts, which nobody looks for. */
function readIndex(db: Store, words: readonly string[]): Iterable<MatchRow> {
  const rows = db
    .prepare(`
      SELECT m.id AS messageId, m.session_id AS sessionId, m.timestamp,
        ${isStructuredSql('m.content')} OR ${isShownOtherwiseSql} AS unsure
      FROM messages_fts found CROSS JOIN messages m ON m.id = found.rowid
      WHERE messages_fts MATCH ? ORDER BY found.rowid DESC`)
    .iterate(words.map((word) => `"${word}"*`).join(' '));
  return rows as Iterable<unknown> as Iterable<MatchRow>;
}

/**
 * Messages that hold all of these texts. Reads a range of messages at a time and yields nothing after each, so that the
 * caller can do other things meanwhile.
 */
function* scanMessages(db: Store, texts: readonly string[], passOver: PassOver): Generator<MatchRow | undefined> {
  const patterns = texts.map((text, n) => likePatterns(text, `text${n}`));
  const statement = db.prepare(`
    SELECT id AS messageId, session_id AS sessionId, timestamp, ${isShownOtherwiseSql} AS unsure FROM messages m
    WHERE id > :after AND id <= :last AND ${patterns.map(holdsSql).join(' AND ')} ORDER BY id DESC`);
  const parameters = Object.assign({}, ...patterns);
  let last = Number(db.prepare('SELECT max(id) AS id FROM messages').get()?.id ?? 0);
  let range = FIRST_RANGE;
  while (last > 0) {
    const after = last - range;
    const begin = performance.now();
    let rows: MatchRow[];
    try {
      rows = statement.all({ ...parameters, after, last }) as unknown as MatchRow[];
    } catch (error) {
      passOver(error);
      // Closes in on the damaged page, and steps over its rows.
      if (range === 1) last = after;
      range = Math.ceil(range / 2);
      yield undefined;
      continue;
    }
    if (performance.now() - begin < RANGE_MS / 2) range *= 2;
    else if (performance.now() - begin > RANGE_MS) range = Math.ceil(range / 2);
    yield* rows;
    yield undefined;
    last = after;
  }
}

/** Text functions stop at the zero character with which a list of parts begins. */
const holdsSql = (patterns: Record<string, string>): string => `(${likeSql('content', patterns)}
  OR (content < char(1) AND ${isStructuredSql('content')} AND EXISTS (
    SELECT 1 FROM json_each(${structuredJsonSql('content')}) part WHERE ${likeSql(partTextSql, patterns)})))`;

function textReader(db: Store): (messageId: number) => string {
  const message = db.prepare('SELECT role, tool_name, content FROM messages WHERE id = ?');
  return (id) => {
    const { role, tool_name: tool, content } = message.get(id) ?? {};
    return shownText(role, tool, decodeContent(String(content ?? ''), id).text);
  };
}
