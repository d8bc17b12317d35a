/*
 * Turns typing into searches and writes the hits to the state. `search` restarts the pause, after
 * which `find` asks; `showMoreHits` asks at once with a higher limit. Both begin a new turn in
 * `latest`, so an answer that has been overtaken is dropped.
 */
import { createLatest } from '../../latest.ts';
import type { createReads } from './reads.ts';
import { FIRST_HITS, type HistoryCell, PAGE_SIZE } from './state.ts';

const PAUSE_MS = 300;

/** Searches when the typing pauses. Only the last search counts. */
export function createSearching({ get, change }: HistoryCell, reads: ReturnType<typeof createReads>) {
  const latest = createLatest();
  let timer: ReturnType<typeof setTimeout> | undefined;

  async function find(isNewest: () => boolean): Promise<void> {
    const { query, source, hitLimit } = get();
    const found = await reads.search(query.trim(), source, hitLimit).catch(() => undefined);
    if (!isNewest()) return;
    const moreHits = found?.hasMore ? 'there' : 'none';
    change({ hits: found?.hits ?? [], moreHits, search: found ? 'idle' : 'failed' });
  }

  /** `quietly` leaves the hits in view meanwhile. */
  function search(query = get().query, { quietly = false } = {}): void {
    // Begun even for an empty query, or a late answer would bring hits back.
    const isNewest = latest.begin();
    const text = query.trim();
    clearTimeout(timer);
    if (text === '') {
      change({ query, hits: [], search: 'idle' });
      return;
    }
    // A quiet search keeps `hitLimit`, so hits that were asked for additionally stay.
    if (!quietly) change({ query, hitLimit: FIRST_HITS, search: 'loading' });
    timer = setTimeout(async () => {
      await reads.beforeSearch();
      if (isNewest()) await find(isNewest);
    }, PAUSE_MS);
  }

  function showMoreHits(): Promise<void> {
    clearTimeout(timer);
    change({ hitLimit: get().hitLimit + PAGE_SIZE, moreHits: 'loading' });
    return find(latest.begin());
  }

  return { search, showMoreHits };
}
