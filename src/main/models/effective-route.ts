import { type ModelConfig, normalizeModelApiMode } from '../../shared/model-route.ts';
import { getModelConfig } from '../engine-files/index.ts';

/** A session's choice of a route. It is complete but for what it leaves empty, and never inherits an API mode. */
export interface ModelRouteOverride {
  provider?: string;
  model?: string;
  /** Also the empty text replaces the profile's endpoint. */
  baseUrl?: string;
  apiMode?: string;
  managedDefaultProof?: string;
}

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
