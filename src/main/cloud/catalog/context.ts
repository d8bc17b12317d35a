import { createHash } from 'node:crypto';
import { loadSessionCatalogScopeKey, telemetryHeaders } from '../../accounts/index.ts';
import { getConnectionConfig } from '../../engine-files/index.ts';
import { profileOrActive } from '../../profile-paths/index.ts';
import { normalizeBaseUrl, rawRelayEnv } from '../endpoints.ts';
import { relayFlagIsOff } from '../relay.ts';

/** Whose catalog is meant, and where it comes from. */
export interface CatalogContext {
  profile: string;
  identityUrl: string;
  managedBaseUrl: string;
  /** Differs by service, version of the application, profile and login. A digest, since the login may be a token. */
  scope: string;
}

export const catalogApplies = () => getConnectionConfig().mode === 'local' && !relayFlagIsOff();

/** Nothing for a profile without the relay's addresses. */
export function catalogContext(profile: string, subject = loadSessionCatalogScopeKey()): CatalogContext | undefined {
  const endpoints = rawRelayEnv(profile);
  if (!endpoints) return undefined;
  const identityUrl = normalizeBaseUrl(endpoints.identityUrl);
  const managedBaseUrl = normalizeBaseUrl(endpoints.newApiBaseUrl);
  const client = telemetryHeaders(profile)['X-Quorvel-Client'] ?? '';
  const scope = createHash('sha256')
    .update(JSON.stringify([identityUrl, managedBaseUrl, client, profile, subject ?? null]))
    .digest('hex');
  return { profile, identityUrl, managedBaseUrl, scope };
}

/** Nothing either while the engine runs elsewhere or the relay is switched off. */
export function localCatalogContext(profile?: string): CatalogContext | undefined {
  return catalogApplies() ? catalogContext(profileOrActive(profile)) : undefined;
}
