import {
  isApiMode,
  isSameModelAndEndpoint,
  type ModelRoute,
  normalizeOptionalModelApiMode,
} from '../../shared/models/model-route.ts';
import type { SessionModelOverride } from '../../shared/models/session-route.ts';
import { getDbConnection, keepInStore } from '../history/index.ts';
import { isManagedEndpoint } from './managed-endpoint.ts';
import { getSessionRouteRecord, hasConfirmedRouteIdentity } from './session-record.ts';
import { deleteRoute, readRoute, type StoredRoute, writeRoute } from './session-route-table.ts';
import { resolveModelVisionCapability } from './vision.ts';

/** The model that the user picked for a conversation; a proven route reads as one too. */
export function getSessionModelOverride(sessionId: string, profile: string): SessionModelOverride | null {
  const store = sessionId ? getDbConnection(true, profile) : null;
  const row = store && readRoute(store, sessionId);
  const { provider = '', model = '', base_url: baseUrl = '', api_mode: stored } = row ?? {};
  if (!hasConfirmedRouteIdentity(provider, model) || isManagedEndpoint(baseUrl, profile)) return null;
  // A mode that only a later release knows can't be asked for.
  const apiMode = stored === '' || isApiMode(stored) ? stored : undefined;
  const supportsVision = knownVision({ provider, model, baseUrl, apiMode });
  return {
    provider,
    model,
    baseUrl,
    ...(apiMode !== undefined && { apiMode }),
    ...(supportsVision !== undefined && { supportsVision }),
  };
}

/**
 * Keeps the model that the user picked for a conversation; null forgets it. A route that names no model, or the managed
 * relay's address, is left out in silence, as is everything for a profile without a store.
 */
export async function setSessionModelOverride(
  sessionId: string,
  override: SessionModelOverride | null,
  profile: string,
): Promise<void> {
  if (!sessionId) return;
  if (override === null) return void (await keepInStore(profile, (store) => deleteRoute(store, sessionId)));
  const { provider, model, baseUrl = '' } = override;
  if (!hasConfirmedRouteIdentity(provider, model) || isManagedEndpoint(baseUrl, profile)) return;
  const apiMode = normalizeOptionalModelApiMode(override.apiMode);
  const isProven = () => {
    const proven = getSessionRouteRecord(sessionId, profile);
    const provenMode = proven?.apiModePresent ? proven.apiMode : undefined;
    return proven && provenMode === apiMode && isSameModelAndEndpoint(proven, { provider, model, baseUrl });
  };
  const route: StoredRoute = {
    session_id: sessionId,
    provider,
    model,
    base_url: baseUrl,
    api_mode: apiMode ?? null,
    api_mode_present: apiMode === undefined ? 0 : 1,
    schema_version: 1,
    route_kind: null,
    credential_slot: null,
    capability_set_id: null,
    capability_set_version: null,
    provenance: null,
    migration_version: 0,
  };
  // What the engine proved says more than the same route picked by hand.
  await keepInStore(profile, (store) => isProven() || writeRoute(store, route));
}

function knownVision(route: ModelRoute): boolean | undefined {
  try {
    return resolveModelVisionCapability(route);
  } catch {
    // Several saved models fit: the conversation keeps its model all the same, and the question is asked before an image.
    return undefined;
  }
}
