/*
 * Reads the active model route from the `model` block of a profile's configuration and answers two
 * questions about routes: which context length is configured, and whether a key can be found. The
 * first compares the requested route with the active one; the second looks only at the given
 * address and the profile's secrets.
 */
import type { ModelConfig, ModelRoute } from '../../../shared/models/model-route.ts';
import { CUSTOM_API_KEY_ENV, expectedEnvKeyForUrl } from '../../../shared/models/provider-keys.ts';
import { canonicalProviderBaseUrl, OPENAI_COMPAT_PROVIDERS } from '../../../shared/models/providers.ts';
import { scalarText, type YamlNode } from '../../shared-files/index.ts';
import { getSecret } from '../keys/secrets.ts';
import { readConfig } from '../settings/config-file.ts';
import { contextLookupEndpoint } from './context-endpoint.ts';

/** The profile's active route. Callers treat it as read-only. */
export function getModelConfig(profile?: string | null): ModelConfig {
  return modelConfigOf(readConfig(profile));
}

/**
 * Missing text fields become empty strings and a missing provider becomes `auto`, while the
 * optional properties are left out entirely.
 */
function modelConfigOf(config: YamlNode | undefined): ModelConfig {
  const field = (name: string) => scalarText(config, ['model', name]) ?? '';
  // " True " counts as true; a value other than true or false leaves `supportsVision` absent,
  // which stays distinct from false.
  const vision = field('supports_vision').trim().toLowerCase();
  const apiMode = field('api_mode');
  const managedDefaultProof = field('desktop_managed_default_proof');
  return {
    provider: field('provider') || 'auto',
    model: field('default'),
    baseUrl: field('base_url'),
    ...(apiMode && { apiMode }),
    ...(['true', 'false'].includes(vision) && { supportsVision: vision === 'true' }),
    ...(managedDefaultProof && { managedDefaultProof }),
  };
}

/** The context length that the profile's configuration gives to its active model, if that is the model asked for. */
export function getModelContextLengthOverride(
  profile?: string | null,
  route?: ModelRoute,
): { model: string; contextLength: number } | null {
  const config = readConfig(profile);
  const { provider, model, baseUrl } = modelConfigOf(config);
  // Without a route the active model is taken as it is; with one, an empty active model never
  // matches.
  if (route && !(model && isActiveRoute({ provider, model, baseUrl }, route))) return null;
  // A missing value parses to NaN, which fails the `> 0` test just as zero and negative numbers
  // do, so the result is null.
  const contextLength = Number.parseInt(scalarText(config, ['model', 'context_length']) ?? '', 10);
  return contextLength > 0 ? { model, contextLength } : null;
}

function isActiveRoute(active: ModelConfig, route: ModelRoute): boolean {
  const name = (provider?: string | null) => (provider ?? '').trim().toLowerCase();
  // A blank address on either side stands for the active provider's canonical one. Using that
  // provider for both is sound because the names must be equal as well.
  const endpoint = (baseUrl?: string | null) =>
    contextLookupEndpoint(baseUrl || canonicalProviderBaseUrl(active.provider));
  return (
    name(active.provider) === name(route.provider) &&
    active.model === route.model &&
    endpoint(active.baseUrl) === endpoint(route.baseUrl)
  );
}

/** Whether an OpenAI-compatible endpoint finds a key under one of the names that the engine tries for it. */
export function customEndpointKeyResolvable(provider: string, baseUrl: string, profile?: string | null): boolean {
  if (!baseUrl || !OPENAI_COMPAT_PROVIDERS.includes(provider.trim().toLowerCase())) return false;
  // One filled variable is enough.
  return [expectedEnvKeyForUrl(baseUrl), CUSTOM_API_KEY_ENV, 'OPENAI_API_KEY'].some((key) => getSecret(key, profile));
}
