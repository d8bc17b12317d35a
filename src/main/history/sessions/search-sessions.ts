import {
  normalizeSessionInitiatorKind,
  type SessionSearchResult,
  type SessionSearchScope,
} from '../../../shared/history-sessions.ts';
import { sessionInitiatorColumn } from '../columns.ts';
import { listableSessionSql, sessionSearchScopeSql } from '../sql/index.ts';
import type { Store } from '../store.ts';
import { highlightSessionMatch } from './snippet.ts';

export interface SearchQuery {
  text: string;
  /** For LIKE, with a backslash as its escape character. */
  pattern: string;
  words: string[];
}

export type FoundSession = Omit<SessionSearchResult, 'snippet'>;

/** Nothing for a blank query. */
export function parseQuery(query: string): SearchQuery | undefined {
  const text = query.trim();
  const words = text.replaceAll('"', '').split(/\s+/).filter(Boolean);
  return text ? { text, pattern: `%${text.toLowerCase().replace(/[\\%_]/g, '\\$&')}%`, words } : undefined;
}

/** The conversations that a search may find. */
export function searchableSessions(db: Store, scope: SessionSearchScope | undefined, hidden: ReadonlySet<string>) {
  const initiator = sessionInitiatorColumn(db);
  const select = `
    SELECT s.id AS sessionId, s.title, s.started_at AS startedAt, s.source, ${initiator} AS initiatorKind,
      s.message_count AS messageCount, ifnull(s.model, '') AS model
    FROM sessions s WHERE ${sessionSearchScopeSql(scope, initiator)}`;
  const byId = db.prepare(`${select} AND s.id = ? AND ${listableSessionSql('s')}`);
  const seen = new Map<string, FoundSession | undefined>();

  return {
    get(sessionId: string): FoundSession | undefined {
      if (!seen.has(sessionId)) {
        const row = hidden.has(sessionId) ? undefined : byId.get(sessionId);
        seen.set(sessionId, row && foundSession(row));
      }
      return seen.get(sessionId);
    },
    /** Those whose title or id holds the text, the newest first. */
    named({ text, pattern }: SearchQuery, limit: number): SessionSearchResult[] {
      return db
        .prepare(`${select} AND (s.title LIKE :pattern ESCAPE '\\' OR s.id LIKE :pattern ESCAPE '\\')
          AND s.id NOT IN (SELECT value FROM json_each(:hidden)) AND ${listableSessionSql('s')}
          ORDER BY s.started_at DESC LIMIT :limit`)
        .all({ pattern, hidden: JSON.stringify([...hidden]), limit })
        .map(foundSession)
        .map((session) => ({ ...session, snippet: highlightSessionMatch(session.title, session.sessionId, text) }));
    },
  };
}

function foundSession({ initiatorKind: stored, ...row }: Record<string, unknown>): FoundSession {
  const initiatorKind = normalizeSessionInitiatorKind(stored);
  return { ...(row as unknown as FoundSession), ...(initiatorKind && { initiatorKind }) };
}
