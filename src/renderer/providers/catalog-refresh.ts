import type { CatalogRefreshResult } from '../../shared/models/model-discovery.ts';
import { raise } from '../window-events.ts';

let flights = new Map<string | undefined, Promise<CatalogRefreshResult>>();

/** Has the managed catalogue fetched anew; whoever asks meanwhile shares the request. Never rejects. */
export function refreshScopedModelCatalog(profile?: string): Promise<CatalogRefreshResult> {
  const begunIn = flights;
  async function refresh(): Promise<CatalogRefreshResult> {
    const answer = await window.ostrelAPI.refreshModelCatalog(profile).catch(() => undefined); // Counts as "none".
    const result = { profile, status: answer?.status ?? 'none' } as const;
    begunIn.delete(profile);
    if (begunIn === flights) raise('model-catalog-refresh-result', result);
    return result;
  }
  const flight = flights.get(profile) ?? refresh();
  flights.set(profile, flight);
  return flight;
}

/** The account or the connection is another: what is under way no longer speaks for it. */
export function invalidateCatalogRefresh(): void {
  flights = new Map();
}
