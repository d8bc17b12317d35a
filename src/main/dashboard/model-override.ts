import { explicitManagedProviderSlot, MANAGED_CAPABILITY_SET } from '../../shared/models/managed-route.ts';
import { type ModelRoute, normalizeOptionalModelApiMode } from '../../shared/models/model-route.ts';
import type { SessionRouteRecord } from '../../shared/models/session-route.ts';
import type { ManagedRouteOverride } from '../cloud/index.ts';

/** The page's request in checked form. An API mode that is absent and one that is empty are two different things. */
export function normalizeOverride(asked: ModelRoute): ModelRoute {
  const { provider, model, baseUrl } = asked;
  const apiMode = normalizeOptionalModelApiMode(asked.apiMode);
  return { provider, model, baseUrl, ...('apiMode' in asked && { apiMode: apiMode ?? '' }) };
}

/**
 * A conversation that was proved to run on managed credentials goes on with them, when the page asks for that very
 * route. Everything else stays as the page asked for it.
 */
export function withStoredManagedRoute(asked: ModelRoute, stored: SessionRouteRecord | null): ManagedRouteOverride {
  if (stored?.routeKind !== 'managed') return asked;
  const { credentialSlot, capabilitySetId, capabilitySetVersion } = stored;
  const slot = explicitManagedProviderSlot(asked.provider);
  const { id, version } = MANAGED_CAPABILITY_SET;
  const agrees =
    stored.baseUrl === '' &&
    asked.baseUrl.trim() === '' &&
    stored.model === asked.model.trim() &&
    stored.apiModePresent === 'apiMode' in asked &&
    (!stored.apiModePresent || stored.apiMode === asked.apiMode) &&
    slot === explicitManagedProviderSlot(stored.provider) &&
    slot === credentialSlot &&
    capabilitySetId === id &&
    capabilitySetVersion === version;
  return agrees && slot
    ? { ...asked, routeKind: 'managed', credentialSlot: slot, capabilitySetId: id, capabilitySetVersion: version }
    : asked;
}
