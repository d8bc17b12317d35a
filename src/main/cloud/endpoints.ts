import { QUORVEL_IDENTITY_URL_DEFAULT, QUORVEL_NEWAPI_BASE_URL_DEFAULT } from '../../shared/cloud-service.ts';
import { normalizeModelBaseUrl } from '../../shared/models/model-route.ts';
import { type EnvValues, readEnv, setEnvValue } from '../engine-files/index.ts';
import { getArtifactCapabilities } from '../roots/index.ts';
import { unlessReadOnly } from '../shared-files/index.ts';

/** Where a profile finds the maker's identity service and the managed relay. */
export interface RelayEnv {
  identityUrl: string;
  newApiBaseUrl: string;
}

/** The managed service is proved by its address to the letter. `normalizeModelBaseUrl` forgives more than that. */
export const normalizeBaseUrl = (value?: string | null) => (value ?? '').trim().replace(/\/+$/, '');

/** The one form of an endpoint that may carry the relay's token: https, no port, nobody's name in it. Else null. */
export function strictHttpsEndpoint(value: unknown): string | null {
  const text = String(value ?? '').trim();
  const authority = /^https:\/\/([^/?#]+)/i.exec(text)?.[1];
  // The parser would drop an explicit port 443 without a word.
  if (!authority || authority.includes('@') || /:\d+$/.test(authority) || !URL.canParse(text)) return null;
  const url = new URL(text);
  if (url.protocol !== 'https:' || !url.hostname || url.port || url.search || url.hash) return null;
  return normalizeModelBaseUrl(text);
}

/** A value of the profile's `.env`, else of the environment. */
export function cloudSetting(key: string, profile?: string): string {
  return (readEnv(profile)[key] || process.env[key] || '').trim();
}

/** The two addresses, whether the relay is on or not; null in a build without cloud, or when one is missing. */
export function rawRelayEnv(profile?: string): RelayEnv | null {
  if (getArtifactCapabilities().distribution !== 'online') return null;
  const identityUrl = cloudSetting('QUORVEL_IDENTITY_URL', profile).replace(/\/$/, '');
  const newApiBaseUrl = cloudSetting('QUORVEL_NEWAPI_BASE_URL', profile).replace(/\/$/, '');
  return identityUrl && newApiBaseUrl ? { identityUrl, newApiBaseUrl } : null;
}

/** Gives a new profile the addresses that its `.env` lacks; what the user wrote there stays. */
export function seedRelayEndpoints(
  parsed: EnvValues,
  profile?: string,
  identityUrl = QUORVEL_IDENTITY_URL_DEFAULT,
  newApiBaseUrl = QUORVEL_NEWAPI_BASE_URL_DEFAULT,
): void {
  const seeds = { QUORVEL_IDENTITY_URL: identityUrl, QUORVEL_NEWAPI_BASE_URL: newApiBaseUrl };
  for (const [key, url] of Object.entries(seeds)) {
    if (!url || parsed[key]?.trim()) continue;
    if (!unlessReadOnly(() => setEnvValue(key, url, profile))) process.env[key] ??= url;
  }
}
