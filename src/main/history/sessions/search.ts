import type { SessionSearchResult, SessionSearchScope } from '../../../shared/history/sessions.ts';
import { hasTable } from '../columns.ts';
import { loadProfileSessionBackgroundTaskIds } from '../overlays/index.ts';
import { hasStore, openDatabase, type Store, storePath } from '../store.ts';
import { wholeCount } from './list.ts';
import { createNewestSessions } from './newest-sessions.ts';
import { createRest } from './rest.ts';
import { contentMatches, type Match, wordMatches } from './search-messages.ts';
import { type FoundSession, parseQuery, type SearchQuery, searchableSessions } from './search-sessions.ts';

/**
 * Finds conversations by title, id and text. Each pass begins with the newest conversations and stops as soon as no
 * older one could be among the hits, so that a search costs what it shows. Only for a text that is rare are all
 * messages read, a little at a time.
 */
export function createSessionSearch() {
  let latest = 0;

  /** Never fails. A newer search ends this one with what it has found so far. */
  async function searchSessions(
    query: string,
    limit = 20,
    profile?: string,
    scope?: SessionSearchScope,
  ): Promise<SessionSearchResult[]> {
    latest += 1;
    const search = latest;
    let db: Store | undefined;
    try {
      const parsed = parseQuery(query);
      if (!parsed || !hasStore(profile)) return [];
      // A connection of its own: the shared one may be closed between two slices.
      db = openDatabase(storePath(profile), 'ro');
      const tasks = loadProfileSessionBackgroundTaskIds(profile);
      return await find(db, parsed, wholeCount(limit), searchableSessions(db, scope, tasks), () => search === latest);
    } catch (error) {
      console.error('[session-search] failed:', error);
      return [];
    } finally {
      db?.close();
    }
  }

  return { searchSessions };
}

async function find(
  db: Store,
  query: SearchQuery,
  limit: number,
  sessions: ReturnType<typeof searchableSessions>,
  isCurrent: () => boolean,
): Promise<SessionSearchResult[]> {
  const hits = new Map(sessions.named(query, limit).map((hit) => [hit.sessionId, hit]));
  const rest = createRest();

  async function searchMessages(matches: Iterable<Match | undefined>): Promise<void> {
    const newest = createNewestSessions<FoundSession, Match>(limit - hits.size);
    for (const match of matches) {
      await rest();
      if (!isCurrent()) return;
      if (!match) continue;
      if (newest.isComplete(match)) break;
      const session = hits.has(match.sessionId) ? undefined : sessions.get(match.sessionId);
      if (session) newest.add(session, match);
    }
    for (const [session, match] of newest.result()) {
      hits.set(session.sessionId, { ...session, snippet: match.snippet() });
    }
  }

  if (hits.size < limit && hasTable(db, 'messages_fts')) await searchMessages(wordMatches(db, query));
  if (hits.size < limit) await searchMessages(contentMatches(db, query));
  return [...hits.values()];
}
