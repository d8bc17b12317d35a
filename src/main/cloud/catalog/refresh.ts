import type { CatalogRefreshStatus } from '../../../shared/models/model-discovery.ts';
import { isRootLockedFast, requestJson, telemetryHeaders } from '../../accounts/index.ts';
import { ensureCatalogModels } from '../../model-library/index.ts';
import { getActiveProfileNameSync } from '../../profile-paths/index.ts';
import { announceModelsChange } from '../models-change.ts';
import { readModelCatalog, storeCatalog } from './cache.ts';
import { type CatalogContext, localCatalogContext } from './context.ts';
import { type Catalog, parseCatalog } from './document.ts';
import { libraryEntriesOf } from './rows.ts';

const TIMEOUT_MS = 5000;

const flights = new Map<string, Promise<Catalog | undefined>>();

/** Whoever asks meanwhile shares the request. Nothing when there was no answer, or no sound one. */
function fetchCatalog({ identityUrl, profile, scope }: CatalogContext): Promise<Catalog | undefined> {
  const flight =
    flights.get(scope) ??
    requestJson(identityUrl, '/catalog', { headers: telemetryHeaders(profile), timeoutMs: TIMEOUT_MS })
      .then(({ ok, data }) => (ok ? parseCatalog(data) : undefined))
      .finally(() => flights.delete(scope));
  flights.set(scope, flight);
  return flight;
}

/** The service's catalog, once it is in the library and the cache. An answer that is no longer wanted changes nothing. */
export async function refreshModelCatalog(
  context: CatalogContext,
  isCurrent: () => boolean,
): Promise<Catalog | undefined> {
  const catalog = await fetchCatalog(context);
  if (!catalog || !isCurrent() || isRootLockedFast()) return undefined;
  try {
    ensureCatalogModels(libraryEntriesOf(catalog.models, context.managedBaseUrl));
  } catch (error) {
    console.warn('[models] the catalog was not saved:', (error as Error).message);
    return undefined;
  }
  storeCatalog(context, catalog);
  return catalog;
}

/** Refreshes a profile's catalog, by default the active one's. Never rejects. */
export async function refreshLocalModelCatalog(profile?: string): Promise<{ status: CatalogRefreshStatus }> {
  try {
    const context = localCatalogContext(profile);
    if (!context) return { status: 'unavailable' };
    const active = getActiveProfileNameSync();
    const isCurrent = () =>
      getActiveProfileNameSync() === active && localCatalogContext(profile)?.scope === context.scope;
    if (!(await refreshModelCatalog(context, isCurrent))) {
      return { status: isCurrent() && readModelCatalog(context) ? 'cached' : 'none' };
    }
    announceModelsChange();
    return { status: 'fresh' };
  } catch {
    return { status: 'none' }; // a profile that doesn't exist, or files that can't be read
  }
}
