import type { CachedSession, SessionSearchResult } from '../../../shared/history/sessions.ts';
import type { SessionOwner } from '../management/types.ts';
import type { SourceFilter } from './sources.ts';

/** A search waits this long for the sync before it. With years of history that takes longer, and adds next to nothing. */
const SYNC_AWAITED_MS = 150;

/** A search result under the name that lists have for its id. */
export type Hit = SessionSearchResult & { id: string };

interface Page {
  rows: CachedSession[];
  hasMore: boolean;
}

/** What the history asks the main process. Each list is asked for one row more than is shown, to tell whether more follow. */
export function createReads({ profile, source: place }: SessionOwner) {
  const api = window.ostrelAPI;
  const page = (reply: CachedSession[], size: number) => ({ rows: reply.slice(0, size), hasMore: reply.length > size });

  async function cached(source: SourceFilter, size: number, offset = 0): Promise<Page> {
    return page(await api.listCachedSessions(size + 1, offset, profile, source), size);
  }

  async function synced(source: SourceFilter, size: number): Promise<Page> {
    const reply = await api.syncSessionCache(profile, source, size + 1);
    // An engine behind an address answers with its latest rows only.
    return place === 'remote' ? cached(source, size) : page(reply, size);
  }

  async function beforeSearch(): Promise<void> {
    const sync = api.syncSessionCache(profile, undefined, 0).catch(() => {}); // The search reads the store itself.
    await Promise.race([sync, new Promise((resolve) => setTimeout(resolve, SYNC_AWAITED_MS))]);
  }

  async function search(query: string, source: SourceFilter, size: number): Promise<{ hits: Hit[]; hasMore: boolean }> {
    const results = await api.searchSessions(query, size + 1, profile, source === 'history' ? undefined : source);
    const hits = results.slice(0, size).map((result) => ({ ...result, id: result.sessionId }));
    return { hits, hasMore: results.length > size };
  }

  return { cached, synced, beforeSearch, search };
}
