import { envKeyForCustomProvider, isLocalBaseUrl, providerNameKey } from '../../../shared/models/provider-keys.ts';
import { PROVIDER_ENV_KEYS } from '../../../shared/models/providers.ts';
import { getModelConfig } from '../model/model-config.ts';
import { providerAccounts, routeNamesProvider } from '../model/provider-accounts.ts';
import { getConfigValue, readConfigDocument } from '../settings/config-file.ts';

/** The `.env` key that should hold the credential of a route; nothing when the route needs none there. */
export function expectedEnvKeyForModel(provider: string, baseUrl: string, profile?: string | null): string | undefined {
  const id = provider.trim().toLowerCase();
  const account = accountOf(id, profile);
  const { api_key: ownKey, key_env: keyName } = account?.fields ?? {};
  if (ownKey || hasKeyBesideModel(id, baseUrl, profile)) return undefined;
  if (typeof keyName === 'string' && keyName) return keyName;
  if (Object.hasOwn(PROVIDER_ENV_KEYS, id)) return PROVIDER_ENV_KEYS[id];

  const endpoint = baseUrl || account?.endpoint || '';
  if (!endpoint || isLocalBaseUrl(endpoint)) return undefined;
  return envKeyForCustomProvider(id === 'custom' ? '' : providerNameKey(id), endpoint);
}

const accountOf = (provider: string, profile?: string | null) =>
  providerAccounts(readConfigDocument(profile)).find((it) => routeNamesProvider(provider, it));

/** The `.env` key that the user's settings name for a provider of their own. */
export function boundEnvKey(provider: string, profile?: string | null): string | undefined {
  const keyName = provider.startsWith('custom:') && accountOf(provider, profile)?.fields.key_env;
  return typeof keyName === 'string' && keyName ? keyName : undefined;
}

/** The profile's own route may carry its key in `config.yaml`. */
function hasKeyBesideModel(provider: string, baseUrl: string, profile?: string | null): boolean {
  const active = getModelConfig(profile);
  const isActive = active.provider.trim().toLowerCase() === provider && active.baseUrl.trim() === baseUrl;
  return isActive && Boolean(getConfigValue('model.api_key', profile)?.trim());
}
