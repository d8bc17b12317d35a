import type { SessionSearchResult, SessionSearchScope } from '../../../shared/history/sessions.ts';
import { hasTable } from '../columns.ts';
import { loadProfileSessionBackgroundTaskIds } from '../overlays/index.ts';
import { createRest } from '../rest.ts';
import { hasStore, isStoreDamaged, openDatabase, type Store, storePath } from '../store.ts';
import { wholeCount } from './list.ts';
import { createNewestSessions, readLowestIds } from './newest-sessions.ts';
import { createNaming } from './read-sessions.ts';
import { contentMatches, type Match, wordMatches } from './search-messages.ts';
import { type FoundSession, parseQuery, type SearchQuery, searchableSessions } from './search-sessions.ts';

/**
 * Finds conversations by title, id and text. Each pass begins with the newest conversations and stops as soon as no
 * older one could be among the hits, so that a search costs what it shows. Only for a text that is rare are all
 * messages read, a little at a time.
 */
export function createSessionSearch() {
  let latest = 0;

  /** Fails rather than find nothing in a store that it can't read. A newer search ends this one with what it has. */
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
      throw new Error('history-unreadable');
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
  const hits = new Map<string, SessionSearchResult>();
  const rest = createRest();
  const nameOf = createNaming(db, new Map(), '');
  let damage: unknown;

  /** What lies on a damaged page is passed over. */
  function passOver(error: unknown): undefined {
    if (!isStoreDamaged(error)) throw error;
    damage = error;
  }
  function readable<T>(read: () => T): T | undefined {
    try {
      return read();
    } catch (error) {
      return passOver(error);
    }
  }

  async function searchMessages(matches: Iterable<Match | undefined>): Promise<void> {
    const newest = createNewestSessions<FoundSession, Match>(limit - hits.size);
    let lowestIdSince: ((time: number) => number) | undefined;
    try {
      for (const match of matches) {
        await rest();
        if (!isCurrent()) return;
        if (!match) continue;
        const since = newest.earliestStart();
        if (since !== undefined && match.timestamp < since) {
          lowestIdSince ??= await readLowestIds(db, since);
          if (match.messageId < lowestIdSince(since)) break;
          if (!readable(() => sessions.wentOn(match.sessionId))) continue; // No message is older than its session.
        }
        const session = readable(() => sessions.get(match.sessionId));
        if (session && !hits.has(session.sessionId)) newest.add(session, match);
      }
    } catch (error) {
      passOver(error);
    }
    for (const [session, match] of newest.result()) {
      const { sessionId: id, title: given } = session;
      const { title } = nameOf({ id, title: given, hasParent: true }); // the name by which the lists show it
      hits.set(id, { ...session, title, snippet: readable(match.snippet) ?? '' });
    }
  }

  for (const hit of readable(() => sessions.named(query, limit)) ?? []) hits.set(hit.sessionId, hit);
  if (hits.size < limit && hasTable(db, 'messages_fts')) await searchMessages(wordMatches(db, query, passOver));
  if (hits.size < limit) await searchMessages(contentMatches(db, query, passOver));
  if (damage && hits.size === 0) throw damage;
  return [...hits.values()];
}
