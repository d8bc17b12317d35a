import {
  normalizeSessionInitiatorKind,
  type SessionSearchResult,
  type SessionSearchScope,
} from '../../../shared/history/sessions.ts';
import { LISTED_SESSION_COLUMNS, sessionInitiatorColumn } from '../columns.ts';
import { listableSessionSql, sessionSearchScopeSql } from '../sql/index.ts';
import type { Store } from '../store.ts';
import { latestSegment } from './lineage.ts';
import { highlightSessionMatch } from './snippet.ts';

/** Of a pasted page, its beginning and its longest words find it as well, and all of it would take minutes. */
const LONGEST_QUERY = 500;
const MOST_WORDS = 8;
/** What a pasted sentence has around its words, and is no part of them. */
const PUNCTUATION = /^[\p{Ps}\p{Pi}'¿¡]+|[\p{Pe}\p{Pf}'.,;:!?…。，、；：！？]+$/gu;

export interface SearchQuery {
  text: string;
  /** For `likeSql`, by their parameter names. */
  patterns: Record<string, string>;
  /** Those that hold a letter or a digit: the full-text index knows nothing else. */
  words: string[];
}

export type FoundSession = Omit<SessionSearchResult, 'snippet'>;

/** Nothing for a blank query. */
export function parseQuery(query: string): SearchQuery | undefined {
  const text = [...query.trim().slice(0, 2 * LONGEST_QUERY)].slice(0, LONGEST_QUERY).join('');
  const words = text
    .replaceAll('"', '')
    .split(/\s+/)
    .map((word) => word.replace(PUNCTUATION, ''))
    .filter((word) => /[\p{L}\p{N}\p{Co}]/u.test(word));
  const longest = [...new Set(words)].sort((a, b) => b.length - a.length).slice(0, MOST_WORDS);
  return text ? { text, patterns: likePatterns(text), words: longest } : undefined;
}

/** Parameters for `likeSql`; `name` tells them from those of another text in the same statement. */
export function likePatterns(text: string, name = 'pattern'): Record<string, string> {
  // LIKE knows the two cases of a to z only: other letters are looked for as written, and in lower case.
  const written = text.replace(/[A-Z]/g, (letter) => letter.toLowerCase());
  const forms = [...new Set([written, text.toLowerCase()])];
  return Object.fromEntries(forms.map((form, n) => [`${name}_${n}`, `%${form.replace(/[\\%_]/g, '\\$&')}%`]));
}

/** Condition: the value holds the text that the patterns were made of. */
export const likeSql = (value: string, patterns: SearchQuery['patterns']): string =>
  `(${Object.keys(patterns)
    .map((name) => `${value} LIKE :${name} ESCAPE '\\'`)
    .join(' OR ')})`;

/** The conversations that a search may find. */
export function searchableSessions(db: Store, scope: SessionSearchScope | undefined, hidden: ReadonlySet<string>) {
  const initiator = sessionInitiatorColumn(db);
  const select = `
    SELECT s.id AS sessionId, ${LISTED_SESSION_COLUMNS}, ${initiator} AS initiatorKind
    FROM sessions s WHERE ${sessionSearchScopeSql(scope, initiator)}`;
  const byId = db.prepare(`${select} AND s.id = ? AND ${listableSessionSql('s')}`);
  const seen = new Map<string, FoundSession | undefined>();
  const latest = latestSegment(db);
  const seenLatest = new Map<string, string>();
  const latestOf = (sessionId: string) => seenLatest.getOrInsertComputed(sessionId, latest);

  return {
    /** The conversation that a session belongs to. */
    get(sessionId: string): FoundSession | undefined {
      const id = latestOf(sessionId);
      if (!seen.has(id)) {
        const row = hidden.has(id) ? undefined : byId.get(id);
        seen.set(id, row && foundSession(row));
      }
      return seen.get(id);
    },
    /** The conversation was compressed since, and stands in the list with a later begin. */
    wentOn: (sessionId: string): boolean => latestOf(sessionId) !== sessionId,
    /** Those whose title or id holds the text, the newest first. */
    named({ text, patterns }: SearchQuery, limit: number): SessionSearchResult[] {
      return db
        .prepare(`${select} AND (${likeSql('s.title', patterns)} OR ${likeSql('s.id', patterns)})
          AND s.id NOT IN (SELECT value FROM json_each(:hidden)) AND ${listableSessionSql('s')}
          ORDER BY s.started_at DESC LIMIT :limit`)
        .all({ ...patterns, hidden: JSON.stringify([...hidden]), limit })
        .map(foundSession)
        .map((session) => ({ ...session, snippet: highlightSessionMatch(session.title, session.sessionId, text) }));
    },
  };
}

function foundSession({ initiatorKind: stored, ...row }: Record<string, unknown>): FoundSession {
  const initiatorKind = normalizeSessionInitiatorKind(stored);
  return { ...(row as unknown as FoundSession), ...(initiatorKind && { initiatorKind }) };
}
