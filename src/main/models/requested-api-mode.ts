/*
 * Decides which API mode a model switch should carry, from the surest source to the weakest: the
 * mode named in the request, the saved model's, then a comparison with the active route.
 */
import type { ConnectionMode } from '../../shared/engine/connection.ts';
import {
  isSameModelAndEndpoint,
  type ModelApiMode,
  type ModelRoute,
  normalizeModelApiMode,
  normalizeOptionalModelApiMode,
} from '../../shared/models/model-route.ts';
import { canonicalProviderBaseUrl } from '../../shared/models/providers.ts';
import { getModelConfig } from '../engine-files/index.ts';
import { resolveLibraryModelEntry } from '../model-library/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';

/** The API mode that a model switch asks for: undefined keeps the profile's, the empty text takes it away. */
export function resolveRequestedModelApiMode(
  mode: ConnectionMode,
  route: ModelRoute,
  profile?: string,
): '' | ModelApiMode | undefined {
  const { provider, model, baseUrl, apiMode } = route;
  const asked = normalizeOptionalModelApiMode(apiMode);
  // The raw value is tested, so an explicit empty text also ends the search here.
  if (apiMode !== undefined || mode !== 'local') return asked;

  const saved = resolveLibraryModelEntry(provider, model, baseUrl);
  if (saved) return normalizeModelApiMode(saved.apiMode);

  const active = getModelConfig(profileOrActive(profile));
  // A request without an address means the provider's usual one, provided the active route names
  // an address to compare it with.
  const endpoint = baseUrl || (active.baseUrl && canonicalProviderBaseUrl(provider)) || '';
  // The profile's mode is kept just for the same model at the same endpoint; on another route it
  // could be the wrong one.
  return isSameModelAndEndpoint(active, { provider, model, baseUrl: endpoint }) ? undefined : '';
}
