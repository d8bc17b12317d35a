import type { CatalogRefreshStatus } from '../../shared/models/model-discovery.ts';

/** The window event that tells of every refresh, whoever asked for it. */
export const MODEL_CATALOG_REFRESH_RESULT = 'model-catalog-refresh-result';

export interface CatalogRefreshResult {
  profile: string | undefined;
  status: CatalogRefreshStatus;
}

let flights = new Map<string | undefined, Promise<CatalogRefreshResult>>();

/** Has the managed catalogue fetched anew; whoever asks meanwhile shares the request. Never rejects. */
export function refreshScopedModelCatalog(profile?: string): Promise<CatalogRefreshResult> {
  const begunIn = flights;
  async function refresh(): Promise<CatalogRefreshResult> {
    const answer = await window.ostrelAPI.refreshModelCatalog(profile).catch(() => undefined); // Counts as "none".
    const detail = { profile, status: answer?.status ?? 'none' } as const;
    begunIn.delete(profile);
    if (begunIn === flights) window.dispatchEvent(new CustomEvent(MODEL_CATALOG_REFRESH_RESULT, { detail }));
    return detail;
  }
  const flight = flights.get(profile) ?? refresh();
  flights.set(profile, flight);
  return flight;
}

/** The account or the connection is another: what is under way no longer speaks for it. */
export function invalidateCatalogRefresh(): void {
  flights = new Map();
}
