import type { createReads } from './reads.ts';
import type { HistoryCell } from './state.ts';

const PAUSE_MS = 300;

/** Searches when the typing pauses. Only the last search counts. */
export function createSearching({ get, change }: HistoryCell, reads: ReturnType<typeof createReads>) {
  let generation = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** `quietly` leaves the hits in view meanwhile. */
  function search(query = get().query, { quietly = false } = {}): void {
    const own = ++generation;
    const text = query.trim();
    clearTimeout(timer);
    if (text === '') {
      change({ query, hits: [], search: 'idle' });
      return;
    }
    if (!quietly) change({ query, search: 'loading' });
    timer = setTimeout(async () => {
      await reads.beforeSearch();
      if (own !== generation) return;
      const hits = await reads.search(text, get().source).catch(() => undefined);
      if (own === generation) change({ hits: hits ?? [], search: hits ? 'idle' : 'failed' });
    }, PAUSE_MS);
  }

  return { search };
}
