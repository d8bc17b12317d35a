/** An engine elsewhere lists the sessions of background tasks like any other. Pages stay full without them. */

const MAX_SEARCHES = 5;

/** Read anew after every wait: a task may begin while a page is being filled. */
type HiddenIds = () => ReadonlySet<string>;

/**
 * Gives a whole number from zero up: 2.9 becomes 2, while -3 and NaN become 0.
 */
const count = (value: number | undefined, otherwise: number): number =>
  Math.max(0, Math.trunc(value ?? otherwise) || 0);

interface VisiblePage<Row> {
  hidden: HiddenIds;
  limit?: number;
  offset?: number;
  defaultLimit: number;
  inScope?(row: Row): boolean;
}

export async function listVisibleSessionPage<Row extends { id: string }>(
  fetchPage: (limit: number, offset: number) => Promise<Row[]>,
  { hidden, limit, offset, defaultLimit, inScope = () => true }: VisiblePage<Row>,
): Promise<Row[]> {
  const size = count(limit, defaultLimit);
  if (size === 0) return [];
  const from = count(offset, 0);
  // For 20 rows from 40 on with 3 hidden, at least 63 are fetched, so one batch can do even if all
  // hidden ones lie in it.
  const batchSize = Math.max(defaultLimit, from + size + hidden().size);
  const seen = new Map<string, Row>();
  for (let rawOffset = 0; ; ) {
    const batch = await fetchPage(batchSize, rawOffset);
    rawOffset += batch.length;
    const before = seen.size;
    // Rows can shift between fetches; a repeated id counts once and keeps its first row.
    for (const row of batch) if (row.id && !seen.has(row.id)) seen.set(row.id, row);
    const tasks = hidden();
    const visible = [...seen.values()].filter((row) => inScope(row) && !tasks.has(row.id));
    // A batch without a new id ends the loop, be it empty or all repeats, and the page may then be
    // short.
    if (visible.length >= from + size || seen.size === before) return visible.slice(from, from + size);
  }
}

export async function filterVisibleSessionSearch<Hit extends { sessionId: string }>(
  search: (limit: number) => Promise<Hit[]>,
  { hidden, limit, defaultLimit }: Pick<VisiblePage<Hit>, 'hidden' | 'limit' | 'defaultLimit'>,
): Promise<Hit[]> {
  const size = count(limit, defaultLimit);
  if (size === 0) return [];
  for (let round = 1, asked = size + hidden().size; ; round++) {
    const hits = await search(asked);
    const tasks = hidden();
    const visible = hits.filter((hit) => !tasks.has(hit.sessionId));
    // Only a higher limit brings more hits. With size 10 and 2 hidden, 12 are asked for; if that
    // many come, fewer than 10 are visible and 5 are hidden by now, the next round asks for 15.
    const mayFindMore = visible.length < size && hits.length >= asked && size + tasks.size > asked;
    if (!mayFindMore || round === MAX_SEARCHES) return visible.slice(0, size);
    asked = size + tasks.size;
  }
}
