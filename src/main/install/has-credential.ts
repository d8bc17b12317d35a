import { isLocalBaseUrl } from '../../shared/models/provider-keys.ts';
import { OAUTH_LOGIN_PROVIDERS } from '../../shared/models/providers.ts';
import {
  customEndpointKeyResolvable,
  expectedEnvKeyForModel,
  getModelConfig,
  getSecret,
  hasOAuthCredentials,
} from '../engine-files/index.ts';

/** Whether the profile has what its model asks for: a key, a login, the managed service, or nothing at all. */
export function hasApiKey(profile: string): boolean {
  const route = ignoringFailure(() => getModelConfig(profile));
  const provider = route?.provider.trim().toLowerCase() ?? '';
  if (provider === 'deepseek') return true;
  if (route && ignoringFailure(() => opensWithoutKey(provider, route.baseUrl, profile))) return true;
  return ignoringFailure(() => hasKeyInEnv(provider, route?.baseUrl ?? '', profile)) ?? false;
}

const opensWithoutKey = (provider: string, baseUrl: string, profile: string) =>
  OAUTH_LOGIN_PROVIDERS.includes(provider) ||
  isLocalBaseUrl(baseUrl) ||
  (baseUrl !== '' && !expectedEnvKeyForModel(provider, baseUrl, profile)) ||
  hasOAuthCredentials(provider, profile) ||
  customEndpointKeyResolvable(provider, baseUrl, profile);

function hasKeyInEnv(provider: string, baseUrl: string, profile: string): boolean {
  const isSet = (key: string | undefined) => Boolean(key && getSecret(key, profile));
  return (
    isSet(provider ? expectedEnvKeyForModel(provider, baseUrl, profile) : undefined) ||
    (isSet('QUORVEL_IDENTITY_URL') && isSet('QUORVEL_NEWAPI_BASE_URL'))
  );
}

/** A file that can't be read says nothing about keys; the status is answered all the same. */
function ignoringFailure<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
