/*
 * Compares the credentials that a gateway started now for a route would be given with those the
 * running one holds. The asked route is first turned into a full one, the gateway environment is
 * built from it as for a start, and the identity that results is held against the live one.
 * Whatever can't be worked out on either side ends as a plain mismatch with a code, not as an
 * exception from building that environment.
 */
import { explicitManagedProviderSlot } from '../../shared/models/managed-route.ts';
import type { OwnershipRoute, RouteOwnershipEvidence } from '../../shared/models/route-ownership.ts';
import { diagnosticEndpoint } from '../../shared/models/session-route.ts';
import {
  currentOrgRuntimeContext,
  type ManagedRouteOverride,
  proveManagedModelLibraryRoute,
  type RuntimeCredentialIdentity,
  rawRelayEnv,
} from '../cloud/index.ts';
import { isRemoteMode } from '../engine-state/index.ts';
import { readModels } from '../model-library/index.ts';
import { profileKey } from '../profile-paths/index.ts';
import { gatewayIdentityEnvironment } from './environment.ts';
import { planAgainstLiveIdentity } from './identity-change.ts';

/** Whether the engine that runs for the profile has exactly the credentials of the route. */
export function runtimeRouteOwnershipEvidence(
  profile: string,
  asked: OwnershipRoute,
  liveIdentity: (profile: string) => RuntimeCredentialIdentity | undefined,
): RouteOwnershipEvidence {
  const expected = expectedIdentity(profile, asked);
  const managed = expected?.kind === 'quorvel-managed' ? expected : undefined;
  // Sent along with a failed match too, so the caller learns which capability set the route would
  // need. Both stay null for an identity of another kind.
  const capabilities = {
    capabilitySetId: managed?.capabilitySetId ?? null,
    capabilitySetVersion: managed?.capabilitySetVersion ?? null,
  };
  // A remote engine's credentials can't be seen from here, so the live identity isn't even asked
  // for, and the answer is unavailable rather than mismatch.
  const observed = isRemoteMode() ? undefined : liveIdentity(profile);
  if (!expected || !observed) return { match: false, ...capabilities, code: 'runtime-identity-unavailable' };

  const { changed, reasons } = planAgainstLiveIdentity(expected, observed);
  if (changed) {
    const code = 'runtime-identity-mismatch';
    const identities = { expected: loggable(expected), observed: loggable(observed) };
    console.warn('[route-diagnostic]', { stage: 'main-runtime-ownership', code, reasons, ...identities });
    return { match: false, ...capabilities, code };
  }
  // The organisation is named only when the route was asked for as managed and the identity came
  // out managed as well; a direct route that matches carries no orgId.
  const org = managed && asked.routeKind === 'managed' ? currentOrgRuntimeContext() : null;
  return { match: true, ...(org && { orgId: org.orgId }), ...capabilities, code: 'runtime-identity-match' };
}

function expectedIdentity(profile: string, asked: OwnershipRoute): RuntimeCredentialIdentity | undefined {
  try {
    const route = expandSanitizedManagedOwnershipRoute(profile, asked);
    return route && gatewayIdentityEnvironment(profile, route).runtimeIdentity;
  } catch {
    return undefined; // a route that can't be served now is nobody's
  }
}

/**
 * A managed route reaches the page without its endpoint; here the saved model behind it is found again. Other routes
 * stay as they are; nothing for a managed one that no saved model proves.
 */
function expandSanitizedManagedOwnershipRoute(
  profile: string,
  asked: OwnershipRoute,
): ManagedRouteOverride | undefined {
  const { provider, baseUrl = '', routeKind, credentialSlot, apiMode } = asked;
  const model = asked.model?.trim();
  const mode = apiMode === undefined ? {} : { apiMode };
  if (routeKind !== 'managed') return { provider, model, baseUrl, ...mode };
  const slot = explicitManagedProviderSlot(provider);
  // A managed route that does bring an endpoint is turned down, as is one whose provider names
  // another slot than its credentialSlot: the two have to agree before any saved model is looked
  // at.
  if (baseUrl.trim() || !slot || slot !== credentialSlot) return undefined;
  const relay = rawRelayEnv(profile)?.newApiBaseUrl ?? '';
  // Several saved rows may share a model name, and one that proves the slot is enough. Without a
  // model in the question no row matches, so nothing is proved.
  const isProved = readModels()
    .filter((row) => row.model.trim() === model)
    .some((row) => proveManagedModelLibraryRoute(row, profileKey(profile), relay)?.credentialSlot === slot);
  return isProved ? { provider: slot, model, baseUrl: '', ...mode } : undefined;
}

/** Names and fingerprints only. */
function loggable(identity: RuntimeCredentialIdentity): object {
  if (identity.kind !== 'direct') return identity;
  // Taking credentialEntries out of the rest keeps their values from the log; of each pair only
  // the name goes back in.
  const { credentialEntries, endpoint, ...rest } = identity;
  const credentialNames = credentialEntries.map(([name]) => name);
  return { ...rest, endpoint: diagnosticEndpoint(endpoint), credentialNames };
}
