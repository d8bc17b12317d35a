import { createLatest } from '../../latest.ts';
import { readAgain } from '../../read-again.ts';
import type { createReads } from './reads.ts';
import { type HistoryCell, PAGE_SIZE } from './state.ts';

/** The list of the history, page by page. Of reads that overtake each other, the one that began last counts. */
export function createListing({ get, change }: HistoryCell, reads: ReturnType<typeof createReads>) {
  const latest = createLatest();

  /** Drops every read that is under way, and gives the test for the one that begins. */
  function begin(): () => boolean {
    if (get().nextPage === 'loading') change({ nextPage: 'idle' });
    return latest.begin();
  }

  /** Shows what is cached at once, since the sync of a long history takes a while. */
  async function loadSessions(): Promise<void> {
    const isCurrent = begin();
    const { source, limit } = get();
    change({ list: get().rows.length > 0 ? 'idle' : 'loading' });
    const cached = await reads.cached(source, limit).catch(() => undefined); // The sync follows.
    if (!isCurrent()) return;
    if (cached?.rows.length) change({ ...cached, list: 'idle' });
    async function readSynced() {
      const synced = await reads.synced(source, limit);
      if (isCurrent()) change({ ...synced, list: 'idle' });
    }
    try {
      await readSynced();
    } catch (error) {
      console.error('[sessions] Failed to load sessions', error);
      if (isCurrent() && get().rows.length === 0) change({ list: 'failed' });
      void readAgain(readSynced, isCurrent);
    }
  }

  /** Nobody asked for it, so it gives way to reads that somebody waits for, and neither fails nor empties the list. */
  async function refreshSessions(): Promise<void> {
    const { source, limit, list, nextPage } = get();
    if (list === 'loading' || nextPage === 'loading') return;
    const isCurrent = begin();
    const synced = await reads.synced(source, limit).catch(() => undefined);
    if (isCurrent() && synced?.rows.length) change({ ...synced, list: 'idle' });
  }

  async function loadMore(): Promise<void> {
    const { source, rows, limit, hasMore, nextPage } = get();
    if (!hasMore || nextPage === 'loading') return;
    const isCurrent = begin();
    change({ nextPage: 'loading' });
    const page = await reads.cached(source, PAGE_SIZE, rows.length).catch(() => undefined);
    if (!isCurrent()) return;
    if (!page) return change({ nextPage: 'failed' });
    const held = new Set(rows.map(({ id }) => id));
    const more = page.rows.filter(({ id }) => !held.has(id));
    change({ rows: [...rows, ...more], limit: limit + PAGE_SIZE, hasMore: page.hasMore, nextPage: 'idle' });
  }

  return { loadSessions, refreshSessions, loadMore, stopReading: latest.forget };
}
