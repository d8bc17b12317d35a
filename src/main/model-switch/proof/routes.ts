/*
 * Produces the two routes that are later compared: the one a process should run, given its
 * environment, and the one its `session.info` proves. A direct report supplies its own address. A
 * managed report has to match its nested `route` evidence instead, and the address is then taken
 * from the route asked for.
 */
import { explicitManagedProviderSlot, managedProviderSlot } from '../../../shared/models/managed-route.ts';
import { isApiMode, type ModelRoute } from '../../../shared/models/model-route.ts';
import { isRecord } from '../../../shared/record.ts';

const SLOT_ENDPOINTS = { deepseek: 'DEEPSEEK_BASE_URL', zai: 'GLM_BASE_URL' };

/** The target as a process with this environment runs it: a managed endpoint comes from there. */
export function dashboardRuntimeRoute(
  { provider, model, baseUrl, apiMode }: ModelRoute,
  env: NodeJS.ProcessEnv,
): ModelRoute {
  // For slot `zai`, a non-empty `GLM_BASE_URL` wins over the target's address; unset or empty, it
  // leaves the target's in place. Providers without a slot never look at the environment.
  const slot = managedProviderSlot(provider);
  return {
    provider: slot === 'zai' ? slot : provider.trim(),
    model: model.trim(),
    baseUrl: ((slot && env[SLOT_ENDPOINTS[slot]]) || baseUrl).trim(),
    ...(apiMode !== undefined && { apiMode }),
  };
}

/** The route that a `session.info` vouches for; nothing when it says too little. */
export function provedSessionInfoRoute(
  payload: unknown,
  asked: ModelRoute,
  managedExpected: boolean,
): ModelRoute | undefined {
  // A payload that isn't a record becomes an empty one and fails the string checks below.
  const {
    provider,
    model,
    api_mode: apiMode,
    base_url: baseUrl,
    route,
  } = isRecord(payload) ? payload : ({} as Record<string, unknown>);
  if (typeof provider !== 'string' || typeof model !== 'string' || typeof apiMode !== 'string') return undefined;
  if (!managedExpected) return typeof baseUrl === 'string' ? { provider, model, baseUrl, apiMode } : undefined;

  // The engine doesn't repeat a managed endpoint; it names the credential that it found the route by.
  const slot = explicitManagedProviderSlot(asked.provider);
  // Without an address in the question there would be none to return, as the report can't supply
  // it.
  if (!slot || !isRecord(route) || !asked.baseUrl.trim()) return undefined;
  const provedMode = provedApiMode(route, apiMode.trim(), asked.apiMode?.trim());
  const agrees =
    route.route_kind === 'managed' &&
    route.credential_slot === slot &&
    route.provider === provider &&
    route.model === model &&
    model === asked.model &&
    explicitManagedProviderSlot(provider) === slot;
  return agrees && provedMode !== undefined
    ? { provider, model, baseUrl: asked.baseUrl, apiMode: provedMode }
    : undefined;
}

/**
 * The live mode must be a known one in either case. If a mode was asked for, the evidence must
 * name exactly that, and it must be the live one or empty. If none was, the evidence must either
 * mark it absent or name the live one.
 */
function provedApiMode(route: Record<string, unknown>, live: string, asked: string | undefined): string | undefined {
  const { api_mode: named, api_mode_present: present } = route;
  if (!isApiMode(live) || typeof named !== 'string') return undefined;
  if (asked !== undefined) return present === true && named === asked && [live, ''].includes(asked) ? asked : undefined;
  return (present === false && named === '') || (present === true && named.trim() === live) ? live : undefined;
}
