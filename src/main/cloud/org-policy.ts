import { currentRootOwner, isSessionRecoveryRequired, loadSessionAccountId } from '../accounts/index.ts';
import { captureRootLease, getRootState, type RootLease } from '../roots/index.ts';

/** What an engine must declare before an organisation pays for what it does. */
export const ORG_RUNTIME_POLICY_CAPABILITY = 'org-fixed-payment-v1';
export const ORG_RUNTIME_POLICY_UNAVAILABLE = 'org-runtime-policy-unavailable';

interface OrgRuntimeContext {
  accountId: string;
  orgId: string;
}

/** The organisation of the active root, or null. Throws while root and login aren't settled. */
export function currentOrgRuntimeContext(): OrgRuntimeContext | null {
  const owner = currentRootOwner();
  if (owner === null || typeof owner === 'string' || owner.kind !== 'org') return null;
  const state = getRootState();
  const settled =
    state &&
    !state.upgradeAdoptionPending &&
    !state.startupDeferred &&
    !state.recoveryReason &&
    !isSessionRecoveryRequired() &&
    loadSessionAccountId() === owner.accountId;
  if (!settled) throw new Error('org-runtime-context-unavailable');
  return { accountId: owner.accountId, orgId: owner.orgId };
}

/** True while the organisation is the same; outside an organisation always. */
export function captureOrgRuntimeLease(): RootLease {
  const captured = currentOrgRuntimeContext();
  if (!captured) return () => true;
  return captureRootLease(() => {
    try {
      const now = currentOrgRuntimeContext();
      return now?.accountId !== captured.accountId || now.orgId !== captured.orgId;
    } catch {
      // Root and login no longer agree: whatever runs must stop.
      return true;
    }
  });
}

/** Throws when an organisation would pay for an engine whose answer doesn't declare the policy. */
export function requireOrgRuntimeCapability(engineAnswer: unknown, managedRoute: boolean): void {
  if (!managedRoute || !currentOrgRuntimeContext()) return;
  const declared = (engineAnswer as { runtime_policy_capabilities?: unknown } | null)?.runtime_policy_capabilities;
  if (!Array.isArray(declared) || !declared.includes(ORG_RUNTIME_POLICY_CAPABILITY)) {
    throw new Error(ORG_RUNTIME_POLICY_UNAVAILABLE);
  }
}

/** Tells an engine process that the policy is in force, or takes away what it would inherit. */
export function injectOrgRuntimePolicy(env: NodeJS.ProcessEnv): void {
  delete env.QUORVEL_ORG_RUNTIME_POLICY;
  if (currentOrgRuntimeContext()) env.QUORVEL_ORG_RUNTIME_POLICY = 'fixed-payment-v1';
}
