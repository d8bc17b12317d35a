/*
 * Compares the route that the engine reports for a session with the route that was chosen, and
 * names the first difference. The comparison runs from provider and model through API mode and
 * address to the credential slot, so a later reason implies that the earlier checks passed.
 * Choices are expected as `selectedRoute` returns them. A separate check tells whether the engine
 * holds the managed credentials for a route, and the error class carries a failed switch to its
 * handler.
 */
import {
  DASHBOARD_LEVEL,
  type DashboardRouteEvidence,
  type DurableRoute,
  type RuntimeCapabilities,
} from '../../../../shared/dashboard/protocol.ts';
import { MANAGED_CAPABILITY_SET, managedProviderSlot } from '../../../../shared/models/managed-route.ts';
import { normalizeModelApiMode, normalizeModelBaseUrl } from '../../../../shared/models/model-route.ts';
import type { SessionModelOverride } from '../../../../shared/models/session-route.ts';

type RouteMismatch =
  | 'route-missing'
  | 'provider-or-model'
  | 'api-mode-presence-invalid'
  | 'api-mode-missing'
  | 'api-mode-value'
  | 'api-mode-invalid'
  | 'api-mode-type'
  | 'api-mode-empty'
  | 'api-mode-presence-value'
  | 'base-url'
  | 'credential-slot'
  | 'route-kind-missing';

/** The first thing in which the engine's account of a session differs from the choice; nothing when it proves it. */
export function routeMismatch(
  selected: SessionModelOverride,
  evidence: DashboardRouteEvidence,
): RouteMismatch | undefined {
  const { route } = evidence;
  // A missing contract number counts as 0, so an engine that doesn't state its level proves
  // nothing even if it sends a route.
  if (!route || (evidence.desktop_contract ?? 0) < DASHBOARD_LEVEL.durableRoute) return 'route-missing';
  if (!dashboardModelMatches(selected, route)) return 'provider-or-model';
  const apiMode = apiModeMismatch(selected.apiMode, route);
  if (apiMode) return apiMode;
  const baseUrl = normalizeModelBaseUrl(selected.baseUrl);
  if (baseUrl !== '' && baseUrl !== normalizeModelBaseUrl(route.base_url)) return 'base-url';
  // Only managed routes have their credential slot compared; for another kind it is enough that
  // the engine names one.
  if (route.route_kind !== 'managed') return route.route_kind ? undefined : 'route-kind-missing';
  const sameSlot = managedProviderSlot(selected.provider) === managedProviderSlot(route.credential_slot ?? '');
  return sameSlot ? undefined : 'credential-slot';
}

/** Whether provider and model have the right names, which says nothing of their address. */
export function dashboardModelMatches(
  selected: SessionModelOverride,
  live: Pick<DurableRoute, 'provider' | 'model'>,
): boolean {
  // Such a choice leaves the model to the engine, so there is nothing to compare, not even whether
  // the live names are present.
  if (['', 'auto'].includes(selected.provider) || selected.model === '') return true;
  if (!live.provider || !live.model || live.model.trim() !== selected.model.trim()) return false;
  const [wanted, actual] = [selected.provider, live.provider].map((id) => id.trim().toLowerCase()) as [string, string];
  if (wanted === actual) return true;
  if (managedProviderSlot(wanted) === 'zai' && managedProviderSlot(actual) === 'zai') return true;
  // This works in one direction: a chosen `custom` accepts a live `custom:lab`, but a chosen
  // `custom:lab` doesn't accept a plain `custom`.
  return wanted === 'custom' && actual.startsWith('custom:');
}

/**
 * Keeps an absent mode apart from an empty one on both sides. `api_mode_present` decides which the
 * engine means, so that flag is checked before the mode itself is read.
 */
function apiModeMismatch(selected: string | undefined, route: DurableRoute): RouteMismatch | undefined {
  const { api_mode_present: present, api_mode: mode } = route;
  if (typeof present !== 'boolean') return 'api-mode-presence-invalid';
  if (!present) {
    if (selected !== undefined) return 'api-mode-missing';
    return mode ? 'api-mode-presence-value' : undefined;
  }
  // The same faulty report gets two names: with no chosen mode its type is at fault, with a chosen
  // one that mode counts as missing.
  if (typeof mode !== 'string') return selected === undefined ? 'api-mode-type' : 'api-mode-missing';
  const live = normalizedApiMode(mode);
  if (live === undefined) return 'api-mode-invalid';
  if (selected !== undefined) return live === selected ? undefined : 'api-mode-value';
  // An empty live mode is proven only by a choice that is explicitly empty; an omitted choice must
  // not pass as one.
  return live === '' ? 'api-mode-empty' : undefined;
}

/**
 * Undefined means unknown, while an empty string is a valid result, so callers have to compare
 * with undefined and not test for truthiness.
 */
export function normalizedApiMode(mode: string): string | undefined {
  try {
    return normalizeModelApiMode(mode);
  } catch {
    return undefined; // A mode that this application doesn't know.
  }
}

/** Whether the engine says that it holds the managed credentials on which the route runs. */
export function managedRuntimeCapabilityOwnsRoute(capabilities: RuntimeCapabilities, route: DurableRoute): boolean {
  const { managed } = capabilities;
  return (
    route.route_kind === 'managed' &&
    Boolean(route.credential_slot) &&
    (capabilities.desktop_contract ?? 0) >= DASHBOARD_LEVEL.durableRoute &&
    managed?.id === MANAGED_CAPABILITY_SET.id &&
    managed.version === MANAGED_CAPABILITY_SET.version &&
    Boolean(managed.slots?.includes(route.credential_slot ?? ''))
  );
}

/** The session answers with another model than the chosen one, and the switch didn't take. */
export class DashboardRouteMismatchError extends Error {
  readonly liveProvider: string;
  readonly liveModel: string;
  /** The engine's own words on why. */
  readonly gatewayNote: string;

  constructor(requested: SessionModelOverride, live: { provider?: string; model?: string }, gatewayNote = '') {
    // Empty names become `unknown` as well as absent ones, so the message and both fields always
    // have text.
    const [provider, model] = [live.provider || 'unknown', live.model || 'unknown'];
    super(`route mismatch: requested ${requested.provider}/${requested.model}, live ${provider}/${model}`);
    this.name = 'DashboardRouteMismatchError';
    this.liveProvider = provider;
    this.liveModel = model;
    this.gatewayNote = gatewayNote;
  }
}
