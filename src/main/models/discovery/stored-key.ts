import { isSameEndpoint } from '../../../shared/models/model-route.ts';
import {
  envKeyForCustomProvider,
  isLocalBaseUrl,
  personalCredentialSlot,
} from '../../../shared/models/provider-keys.ts';
import { PROVIDER_ENV_KEYS } from '../../../shared/models/providers.ts';
import { textOf } from '../../../shared/record.ts';
import {
  getConfigValue,
  getModelConfig,
  providerAccounts,
  readAuthFile,
  readConfigDocument,
  readEnv,
  routeNamesProvider,
} from '../../engine-files/index.ts';
import { readModels } from '../../model-library/index.ts';
import { validateModelRouteBaseUrl } from '../base-url.ts';

/**
 * The profile's key for listing the models at this address; empty when it has none that belongs there. The address may
 * be half typed, so it has to be the provider's own, or one that was saved with the key.
 */
export function storedKeyFor(provider: string, baseUrl: string, profile: string): string {
  const config = readConfigDocument(profile);
  if (validateModelRouteBaseUrl(provider, baseUrl, config) !== null) return '';
  const isHere = (url: string) => isSameEndpoint(url, baseUrl);
  const env = readEnv(profile);
  const inEnv = (name: unknown) => (typeof name === 'string' ? [env[personalCredentialSlot(name)], env[name]] : []);

  const isCustom = provider === 'custom';
  const accounts = providerAccounts(config).filter(
    (account) => isHere(account.endpoint) && (isCustom || routeNamesProvider(provider, account)),
  );
  const active = getModelConfig(profile);
  const isActive = active.provider.trim().toLowerCase() === provider && isHere(active.baseUrl);
  const keys: unknown[] = [
    ...accounts.flatMap(({ fields }) => [fields.api_key, ...inEnv(fields.key_env)]),
    isActive && getConfigValue('model.api_key', profile),
  ];
  if (!isCustom) {
    keys.push(...inEnv(PROVIDER_ENV_KEYS[provider]), readAuthFile(profile).credentialPool[provider]?.[0]?.access_token);
    return firstOf(keys);
  }
  const saved = readModels().filter((row) => isHere(row.baseUrl));
  const isKnown = isActive || accounts.length > 0 || saved.length > 0;
  // The general key is meant for somebody's service, not for whatever listens nearby, nor for a stranger's server.
  if (isKnown && !isLocalBaseUrl(baseUrl) && !saved.some((row) => row.keyless)) {
    keys.push(...inEnv(envKeyForCustomProvider('', baseUrl)));
  }
  return firstOf(keys);
}

const firstOf = (keys: readonly unknown[]) => keys.map((key) => textOf(key).trim()).find(Boolean) ?? '';
