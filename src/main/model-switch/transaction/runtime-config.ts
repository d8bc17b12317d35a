/*
 * Brings routes into one comparable form and uses it to tell whether the saved one is the old, the
 * new or neither.
 */
import type { ModelRuntimeTransactionOutcome } from '../../../shared/models/model-change.ts';
import { type ModelConfig, normalizeModelBaseUrl } from '../../../shared/models/model-route.ts';

/** The form in which saved routes are compared. An absent API mode stays apart from an empty one. */
export function normalizedRuntimeConfig(config: ModelConfig): ModelConfig {
  const { provider, model, baseUrl, apiMode, supportsVision, managedDefaultProof } = config;
  return {
    provider: provider.trim().toLowerCase(),
    model: model.trim(),
    baseUrl: normalizeModelBaseUrl(baseUrl),
    ...(apiMode !== undefined && { apiMode: apiMode.trim() }),
    ...(supportsVision !== undefined && { supportsVision }),
    ...(managedDefaultProof && { managedDefaultProof }),
  };
}

export function runtimeConfigEquals(left: ModelConfig | null, right: ModelConfig): boolean {
  // Comparing text works because the normalized object is built with its keys in a fixed order and
  // leaves absent fields out.
  const text = (config: ModelConfig) => JSON.stringify(normalizedRuntimeConfig(config));
  return left !== null && text(left) === text(right);
}

export function modelConfigState(
  saved: ModelConfig | null,
  before: ModelConfig,
  target: ModelConfig,
): ModelRuntimeTransactionOutcome['configState'] {
  // The target goes first: where it equals `before`, the answer is `new`. A missing saved route
  // matches neither and gives `unknown`.
  if (runtimeConfigEquals(saved, target)) return 'new';
  return runtimeConfigEquals(saved, before) ? 'old' : 'unknown';
}
