/*
 * Lays an override over a profile's saved route: an empty provider or model falls back to the
 * saved one, an empty address counts as given, and the API mode comes from the override alone.
 */
import { type ModelConfig, type ModelRouteOverride, normalizeModelApiMode } from '../../shared/models/model-route.ts';
import { getModelConfig } from '../engine-files/index.ts';

/** The route that a profile's conversation really takes. Throws "invalid-model-api-mode:…" for a mode nobody knows. */
export function effectiveModelRoute(profile?: string, override?: ModelRouteOverride): ModelConfig {
  const saved = getModelConfig(profile);
  if (!override) return { ...saved, apiMode: normalizeModelApiMode(saved.apiMode) };
  const { managedDefaultProof } = override;
  return {
    provider: override.provider || saved.provider,
    model: override.model || saved.model,
    baseUrl: override.baseUrl ?? saved.baseUrl,
    apiMode: normalizeModelApiMode(override.apiMode),
    ...(managedDefaultProof && { managedDefaultProof }),
  };
}
