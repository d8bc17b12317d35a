import { managedProviderSlot } from '../../shared/models/managed-route.ts';
import { effectiveModelRoute } from '../model-library/index.ts';
import { normalizeBaseUrl, type RelayEnv, rawRelayEnv } from './endpoints.ts';
import { hasPersonalDeepseekKey } from './personal-key.ts';
import { relayEnv } from './relay.ts';
import {
  hasValidManagedDefaultSelection,
  type ManagedRouteOverride,
  managedRouteProof,
  trustedManagedSessionSlot,
} from './route-proof.ts';

/** Whether the route leads to the managed relay, whatever keys the user has. Throws for a route that can't be read. */
export function computeRouteIsManagedRelay(profile?: string, override?: ManagedRouteOverride): boolean {
  const route = effectiveModelRoute(profile, override);
  const slot = managedProviderSlot(route.provider);
  if (!slot) return false;
  const relay = normalizeBaseUrl(rawRelayEnv(profile)?.newApiBaseUrl);
  const endpoint = normalizeBaseUrl(route.baseUrl);
  if (endpoint) return endpoint === relay;
  if (slot === 'deepseek') return true;
  if (!override || !relay) return false;
  return trustedManagedSessionSlot(override) === slot || managedRouteProof(profile, override, relay) !== null;
}

/** The same; a route that can't be read counts as managed, so that no key of the user's goes with it. */
export function modelRouteUsesManagedRelay(profile?: string, override?: ManagedRouteOverride): boolean {
  try {
    return computeRouteIsManagedRelay(profile, override);
  } catch {
    return true;
  }
}

/** The same for the saved route; one that can't be read counts as direct, so that nobody is billed for it. */
export function routeIsManagedRelayElseFalse(profile?: string): boolean {
  try {
    return computeRouteIsManagedRelay(profile);
  } catch {
    return false;
  }
}

/**
 * Whether the relay's token belongs on the route. A personal DeepSeek key takes DeepSeek routes off the relay,
 * but for a session's proven route and a proven managed default.
 */
export function profileUsesManagedRelay(profile?: string, override?: ManagedRouteOverride): boolean {
  if (!modelRouteUsesManagedRelay(profile, override)) return false;
  try {
    const route = effectiveModelRoute(profile, override);
    const relay = normalizeBaseUrl(rawRelayEnv(profile)?.newApiBaseUrl);
    const endpoint = normalizeBaseUrl(route.baseUrl);
    if (override && !endpoint && relay && managedRouteProof(profile, override, relay)) return true;
    if (relay && endpoint === relay) {
      if (route.managedDefaultProof && hasValidManagedDefaultSelection(profile, override)) return true;
      if (managedProviderSlot(route.provider) !== 'deepseek') return true;
    }
    return !hasPersonalDeepseekKey(profile);
  } catch {
    // As above: in doubt the relay, never the user's key.
    return true;
  }
}

/** The relay's addresses when the relay carries the route: the relay is "active" for it. */
export function managedRelayEnv(profile?: string, override?: ManagedRouteOverride): RelayEnv | null {
  return profileUsesManagedRelay(profile, override) ? relayEnv(profile) : null;
}
