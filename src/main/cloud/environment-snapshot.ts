import { explicitManagedProviderSlot, managedProviderSlot } from '../../shared/models/managed-route.ts';
import { canonicalProviderBaseUrl } from '../../shared/models/providers.ts';
import { getModelConfig, installIdOf } from '../engine-files/index.ts';
import { effectiveModelRoute } from '../model-library/index.ts';
import {
  applyManagedCapabilityBundleAtEndpoint,
  applyManagedRuntimeCapabilityBundle,
  clearInvalidManagedDefaultRoute,
  clearManagedRuntimeResidue,
  SLOT_VARIABLES,
  slotBaseUrlVariable,
} from './capability-bundle.ts';
import { directRuntimeIdentity, type RuntimeCredentialIdentity } from './credential-identity.ts';
import { normalizeBaseUrl, rawRelayEnv, strictHttpsEndpoint } from './endpoints.ts';
import { injectManagedEnvironmentPrelude } from './environment-prelude.ts';
import { relayProfileKey } from './given-relay-tokens.ts';
import { injectOrgRuntimePolicy } from './org-policy.ts';
import { getRelayToken, relayEnv, relayFlagIsOff, relayTokenToGive } from './relay.ts';
import { RELAY_TOKEN_PLACEHOLDER } from './relay-token.ts';
import { managedRelayEnv, modelRouteUsesManagedRelay, profileUsesManagedRelay } from './route-decision.ts';
import {
  hasValidManagedDefaultSelection,
  type ManagedRouteOverride,
  managedRouteProof,
  trustedManagedSessionSlot,
} from './route-proof.ts';

/** What an engine process is being given; kept beside the process to judge later whether it is still right. */
export interface RuntimeSnapshot {
  /** The relay token in the environment, or its placeholder; null on a route of the user's own. */
  givenRelayToken: string | null;
  runtimeIdentity: RuntimeCredentialIdentity;
}

type Apply = typeof applyRelayRuntimeSnapshot;

/** Completes the environment of a gateway, in place. What it throws must stop the start. */
export const injectManagedRuntimeSnapshot: Apply = (...given) => inject(applyRelayRuntimeSnapshot, given);

/** The same for a dashboard, which may switch routes for each session. */
export const injectDashboardRuntimeSnapshot: Apply = (...given) => inject(applyDashboardRuntimeSnapshot, given);

function inject(apply: Apply, [env, profile, override]: Parameters<Apply>): RuntimeSnapshot {
  injectManagedEnvironmentPrelude(env);
  const snapshot = apply(env, profile, override);
  injectOrgRuntimePolicy(env);
  return snapshot;
}

function applyRelayRuntimeSnapshot(
  env: NodeJS.ProcessEnv,
  profile?: string,
  override?: ManagedRouteOverride,
): RuntimeSnapshot {
  const selection = override ?? getModelConfig(profile);
  if (selection.managedDefaultProof && !hasValidManagedDefaultSelection(profile, selection)) {
    clearInvalidManagedDefaultRoute(env, explicitManagedProviderSlot(selection.provider));
    shieldOwnKeys(env, profile, override);
    return { givenRelayToken: null, runtimeIdentity: directRuntimeIdentity(env, profile, selection) };
  }

  const stored = trustedManagedSessionSlot(override) !== undefined;
  const relay = managedRelayEnv(profile, override);
  if (relay) {
    const proof = managedRouteProof(profile, override, relay.newApiBaseUrl);
    if (proof) {
      nameMachine(env, profile);
      const givenRelayToken = relayTokenToGive();
      const input = { profile: relayProfileKey(profile), proof, givenRelayToken };
      return { givenRelayToken, runtimeIdentity: applyManagedRuntimeCapabilityBundle(env, input) };
    }
    if (stored) throw new Error('managed-session-route-library-proof-unavailable');
  } else {
    if (stored) throw new Error('managed-session-runtime-unavailable');
    pointAtPublicEndpoint(env, profile, override);
  }
  clearManagedRuntimeResidue(env, getRelayToken() ?? '', rawRelayEnv(profile)?.newApiBaseUrl ?? '');
  shieldOwnKeys(env, profile, override);
  return { givenRelayToken: null, runtimeIdentity: directRuntimeIdentity(env, profile, override) };
}

function applyDashboardRuntimeSnapshot(
  env: NodeJS.ProcessEnv,
  profile?: string,
  override?: ManagedRouteOverride,
): RuntimeSnapshot {
  const snapshot = applyRelayRuntimeSnapshot(env, profile, override);
  if (snapshot.runtimeIdentity.kind === 'quorvel-managed') return snapshot;
  const endpoint = strictHttpsEndpoint(relayEnv(profile)?.newApiBaseUrl);
  const givenRelayToken = getRelayToken();
  if (endpoint && givenRelayToken && !readsSlotKeyElsewhere(profile, override)) {
    nameMachine(env, profile);
    const input = { profile: relayProfileKey(profile), endpoint, givenRelayToken };
    return { givenRelayToken, runtimeIdentity: applyManagedCapabilityBundleAtEndpoint(env, input) };
  }
  // A dashboard serves many routes: only its keys tell it apart.
  return { ...snapshot, runtimeIdentity: { ...snapshot.runtimeIdentity, provider: '', endpoint: '', apiMode: '' } };
}

/** Such a route finds the user's key where the bundle puts the relay's token, which would then go to the vendor. */
function readsSlotKeyElsewhere(profile?: string, override?: ManagedRouteOverride): boolean {
  if (modelRouteUsesManagedRelay(profile, override)) return false;
  return explicitManagedProviderSlot(effectiveModelRoute(profile, override).provider) !== undefined;
}

/**
 * A route that names the relay, but gets no token, gets the placeholder. Taking the key away wouldn't do: the engine
 * would look for one in `.env`, among the credentials and under other names.
 */
function shieldOwnKeys(env: NodeJS.ProcessEnv, profile?: string, override?: ManagedRouteOverride): void {
  const saved = getModelConfig(profile);
  const slot = managedProviderSlot(override?.provider || saved.provider);
  const relay = normalizeBaseUrl(rawRelayEnv(profile)?.newApiBaseUrl);
  if (!slot || !relay || normalizeBaseUrl(override?.baseUrl ?? saved.baseUrl) !== relay) return;
  for (const name of SLOT_VARIABLES[slot].keys) env[name] = RELAY_TOKEN_PLACEHOLDER;
}

/** The relay knows the installation by this id. */
function nameMachine(env: NodeJS.ProcessEnv, profile?: string): void {
  try {
    const id = installIdOf(profile);
    if (id) env.OSTREL_MACHINE_ID = id;
  } catch {
    // The relay serves an installation without a name, too.
  }
}

/** A route that was the relay's, and isn't now, would otherwise send the user's key to the relay. */
function pointAtPublicEndpoint(env: NodeJS.ProcessEnv, profile?: string, override?: ManagedRouteOverride): void {
  try {
    const relay = normalizeBaseUrl(rawRelayEnv(profile)?.newApiBaseUrl);
    if (!relay) return;
    const route = effectiveModelRoute(profile, override);
    const endpoint = normalizeBaseUrl(route.baseUrl);
    const slot = managedProviderSlot(route.provider);
    const publicEndpoint = canonicalProviderBaseUrl(slot === 'deepseek' ? slot : route.provider);
    if (!slot || !publicEndpoint) return;
    const leftAtRelay = endpoint === relay;
    const switchedOff =
      slot === 'deepseek' &&
      relayFlagIsOff() &&
      (!endpoint || endpoint === publicEndpoint) &&
      profileUsesManagedRelay(profile, override);
    if (leftAtRelay || switchedOff) env[slotBaseUrlVariable(slot)] = publicEndpoint;
  } catch {
    // A route that can't be read keeps the environment as it is; the engine itself will say what is wrong with it.
  }
}
