import type { ConnectionMode } from '../../shared/engine/connection.ts';
import {
  type ModelApiMode,
  normalizeModelApiMode,
  normalizeModelBaseUrl,
  normalizeOptionalModelApiMode,
} from '../../shared/models/model-route.ts';
import { canonicalProviderBaseUrl } from '../../shared/models/providers.ts';
import { getModelConfig } from '../engine-files/index.ts';
import { resolveLibraryModelEntry } from '../model-library/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';

export interface RequestedRoute {
  provider: string;
  model: string;
  baseUrl: string;
  apiMode?: string | null;
}

/** The API mode that a model switch asks for: undefined keeps the profile's, the empty text takes it away. */
export function resolveRequestedModelApiMode(
  mode: ConnectionMode,
  route: RequestedRoute,
  profile?: string,
): '' | ModelApiMode | undefined {
  const { provider, model, baseUrl, apiMode } = route;
  const asked = normalizeOptionalModelApiMode(apiMode);
  if (apiMode !== undefined || mode !== 'local') return asked;

  const saved = resolveLibraryModelEntry(provider, model, baseUrl);
  if (saved) return normalizeModelApiMode(saved.apiMode);

  const active = getModelConfig(profileOrActive(profile));
  const name = (text: string) => text.trim().toLowerCase();
  const isSameModel = name(active.provider) === name(provider) && active.model.trim() === model.trim();
  const endpoint = normalizeModelBaseUrl(baseUrl || canonicalProviderBaseUrl(provider));
  const isSameEndpoint = (!active.baseUrl && !baseUrl) || normalizeModelBaseUrl(active.baseUrl) === endpoint;
  return isSameModel && isSameEndpoint ? undefined : '';
}
