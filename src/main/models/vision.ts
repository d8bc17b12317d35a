import { explicitManagedProviderSlot } from '../../shared/models/managed-route.ts';
import { isSameEndpoint, type ModelRoute, normalizeModelApiMode } from '../../shared/models/model-route.ts';
import type { SavedModel } from '../../shared/models/saved-model.ts';
import { readModels } from '../model-library/index.ts';

/**
 * Whether the route's model takes images, as its saved row says; nothing when no row says so.
 * Throws "vision-capability-ambiguous" when different rows could be meant: a guess might send images to nobody.
 */
export function modelVisionCapabilityFromRecords(rows: readonly SavedModel[], route: ModelRoute): boolean | undefined {
  const { model, apiMode } = route;
  const provider = providerIdentity(route.provider);
  const matching = rows.filter((row) => {
    if (row.model !== model || providerIdentity(row.provider) !== provider) return false;
    const isAtRelay = row.managedEndpoint !== undefined && isSameEndpoint(row.managedEndpoint, route.baseUrl);
    if (!isAtRelay && !isSameEndpoint(row.baseUrl, route.baseUrl)) return false;
    if (apiMode === undefined) return true;
    const own = normalizeModelApiMode(row.apiMode);
    return own === '' || own === normalizeModelApiMode(apiMode);
  });
  // The library takes an empty API mode for another one than none, so it may hold the same model twice.
  const modes = new Set(matching.map((row) => normalizeModelApiMode(row.apiMode)));
  const answers = new Set(matching.map((row) => row.supportsVision).filter((answer) => typeof answer === 'boolean'));
  if (modes.size > 1 || answers.size > 1) throw new Error('vision-capability-ambiguous');
  return [...answers][0];
}

/** The same for the saved models of this machine. */
export function resolveModelVisionCapability(route: ModelRoute): boolean | undefined {
  return modelVisionCapabilityFromRecords(readModels(), route);
}

/** All spellings of a provider that the managed service knows are one. */
function providerIdentity(provider: string): string {
  return explicitManagedProviderSlot(provider) ?? provider.trim().toLowerCase();
}
