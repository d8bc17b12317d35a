import type { ManagedRouteOverride, RuntimeCredentialIdentity } from '../cloud/index.ts';
import { gatewayIdentityEnvironment } from './environment.ts';

/** Whether a running engine has other credentials than it should, and in what they differ. */
interface IdentityChangePlan {
  changed: boolean;
  reasons: string[];
}

function isRuntimeCredentialIdentity(value: unknown): value is RuntimeCredentialIdentity {
  const kind = typeof value === 'object' && value !== null && 'kind' in value ? value.kind : undefined;
  return kind === 'quorvel-managed' || kind === 'direct';
}

export function planAgainstLiveIdentity(expected: RuntimeCredentialIdentity, observed: unknown): IdentityChangePlan {
  const reasons = differences(expected, observed);
  return { changed: reasons.length > 0, reasons };
}

function differences(expected: RuntimeCredentialIdentity, observed: unknown): string[] {
  if (!isRuntimeCredentialIdentity(observed)) {
    return [expected.kind === 'direct' ? 'credential-value' : 'managed-capability-legacy'];
  }
  const same = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
  let compared: [reason: string, expected: unknown, observed: unknown][];
  if (expected.kind === 'direct' && observed.kind === 'direct') {
    compared = [
      ['provider-route', expected.provider, observed.provider],
      ['endpoint', expected.endpoint, observed.endpoint],
      ['api-mode', expected.apiMode, observed.apiMode],
      ['credential-value', expected.credentialEntries, observed.credentialEntries],
    ];
  } else if (expected.kind === 'quorvel-managed' && observed.kind === 'quorvel-managed') {
    compared = [
      ['managed-capability-set', expected.capabilitySetId, observed.capabilitySetId],
      ['managed-capability-version', expected.capabilitySetVersion, observed.capabilitySetVersion],
      ['managed-capability-slots', expected.slots, observed.slots],
      ['endpoint', expected.endpointDigest, observed.endpointDigest],
      ['managed-account', expected.accountFingerprint, observed.accountFingerprint],
      ['managed-environment', expected.injectedEnvFingerprint, observed.injectedEnvFingerprint],
    ];
  } else {
    return ['managed-direct'];
  }
  return [['profile', expected.profile, observed.profile] as const, ...compared]
    .filter(([, one, other]) => !same(one, other))
    .map(([reason]) => reason);
}

/** Whether a change of the profile's route calls for a new gateway. */
export function planGatewaySpawnIdentityChange(
  profile: string,
  before: ManagedRouteOverride,
  after: ManagedRouteOverride,
): IdentityChangePlan {
  const observed = gatewayIdentityEnvironment(profile, before).runtimeIdentity;
  return planAgainstLiveIdentity(gatewayIdentityEnvironment(profile, after).runtimeIdentity, observed);
}
