import { canonicalProviderBaseUrl } from '../../shared/models/providers.ts';
import { readAuthFile, readEnv } from '../engine-files/index.ts';
import { normalizeBaseUrl } from './endpoints.ts';

/** Whether the user has a DeepSeek key of their own: in the profile's `.env`, or added by hand to its credentials. */
export function hasPersonalDeepseekKey(profile = 'default'): boolean {
  if (readEnv(profile).DEEPSEEK_API_KEY?.trim()) return true;
  const publicEndpoint = normalizeBaseUrl(canonicalProviderBaseUrl('deepseek'));
  const credentials = readAuthFile(profile).credentialPool.deepseek ?? [];
  return credentials.some(
    ({ source, auth_type, base_url, access_token }) =>
      source === 'manual' &&
      auth_type === 'api_key' &&
      typeof base_url === 'string' &&
      normalizeBaseUrl(base_url) === publicEndpoint &&
      typeof access_token === 'string' &&
      access_token.trim() !== '',
  );
}
