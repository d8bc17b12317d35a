import { QUORVEL_NEWAPI_BASE_URL_DEFAULT } from '../../shared/cloud-service.ts';
import { isSameEndpoint, normalizeModelBaseUrl } from '../../shared/models/model-route.ts';
import { rawRelayEnv } from '../cloud/index.ts';

/**
 * Whether the address is the managed relay's, configured or built in. It never belongs into a conversation's own route:
 * the relay is reached by a proven managed route, which names no address.
 */
export function isManagedEndpoint(baseUrl: string, profile: string): boolean {
  if (!normalizeModelBaseUrl(baseUrl)) return false;
  return [configuredRelay(profile), QUORVEL_NEWAPI_BASE_URL_DEFAULT].some((relay) => isSameEndpoint(relay, baseUrl));
}

/** Empty when none is configured, or none can be read. */
export function configuredRelay(profile: string): string {
  try {
    return rawRelayEnv(profile)?.newApiBaseUrl ?? '';
  } catch {
    return ''; // The built-in address still counts.
  }
}
