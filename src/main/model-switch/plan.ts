import { type CheckedRoute, isSameEndpoint, type ModelConfig } from '../../shared/models/model-route.ts';
import { canonicalProviderBaseUrl } from '../../shared/models/providers.ts';
import { managedDefaultSelectionProof, proveManagedModelLibraryRoute, rawRelayEnv } from '../cloud/index.ts';
import { getModelConfig, setModelConfig } from '../engine-files/index.ts';
import { planGatewaySpawnIdentityChange } from '../gateway/index.ts';
import {
  keepDefaultsKey,
  readContextWindowModels,
  readModels,
  resolveLibraryContextEntry,
  resolveLibraryModelEntry,
} from '../model-library/index.ts';

/**
 * What the profile's route is and is to become, and whether its gateway would get other credentials. An absent API mode
 * keeps the profile's, an empty one takes it away.
 */
export function planModelChange(asked: CheckedRoute, profile: string) {
  const before = getModelConfig(profile);
  const target = targetOf(asked, before, profile);
  return {
    before,
    target,
    spawnIdentityChanged: planGatewaySpawnIdentityChange(profile, before, target).changed,
  };
}

/** Saves the route. Nothing of the model before it stays: neither its vision flag, nor its proof, nor its window. */
export function writeTarget(target: ModelConfig, profile: string, profiles: readonly string[]): void {
  if (!isSameEndpoint(getModelConfig(profile).baseUrl, target.baseUrl)) keepDefaultsKey(profile, profiles);
  const { apiMode = null, supportsVision = null, managedDefaultProof = null } = target;
  const models = readContextWindowModels(profile);
  const library = { models, selected: resolveLibraryContextEntry(target, models) };
  setModelConfig({ ...target, apiMode, supportsVision, managedDefaultProof, library }, profile);
}

function targetOf(asked: CheckedRoute, before: ModelConfig, profile: string): ModelConfig {
  const { provider, model, baseUrl } = asked;
  const [row, ...twins] = readModels().filter(
    (it) => it.provider === provider && it.model === model && it.baseUrl === baseUrl,
  );
  const proof =
    twins.length === 0 ? proveManagedModelLibraryRoute(row, profile, rawRelayEnv(profile)?.newApiBaseUrl ?? '') : null;
  const apiMode = asked.apiMode ?? before.apiMode;
  const supportsVision = resolveLibraryModelEntry(provider, model, baseUrl)?.supportsVision;
  return {
    provider,
    model,
    baseUrl: baseUrl || proof?.endpoint || canonicalProviderBaseUrl(provider) || '',
    ...(apiMode && { apiMode }),
    ...(typeof supportsVision === 'boolean' && { supportsVision }),
    ...(proof && { managedDefaultProof: managedDefaultSelectionProof(proof, apiMode) }),
  };
}
