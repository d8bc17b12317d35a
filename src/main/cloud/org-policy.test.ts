/*
 * Checks the guard that ties an engine to the organisation owning the active root. The tests open
 * a temporary profile, save a login where one is needed, then look at context, lease, capability
 * check and environment. Login and root state belong to the whole process, so secure storage is
 * provided before each test.
 */
import { beforeEach, expect, test } from 'vitest';
import { clearSession, provideSecureStorage, saveSessionForAccount } from '../accounts/index.ts';
import { invalidateRootEpoch, type RootOwnerRecord, requireRootRecovery } from '../roots/index.ts';
import {
  captureOrgRuntimeLease,
  currentOrgRuntimeContext,
  injectOrgRuntimePolicy,
  requireOrgRuntimeCapability,
} from './org-policy.ts';
import { openProfile } from './profile.fixture.ts';

const owner: RootOwnerRecord = { v: 2, kind: 'org', accountId: '7', orgId: '3', claimedAt: '' };
const able = { runtime_policy_capabilities: ['org-fixed-payment-v1'] };

beforeEach(() => {
  const secrets = { available: () => true, encrypt: (text: string) => Buffer.from(text), decrypt: String };
  provideSecureStorage({ app: { ready: true }, secrets });
});

test('an organisation pays only for an engine that keeps its rules', () => {
  using _profile = openProfile({ owner });
  saveSessionForAccount('tok', '7');
  expect(currentOrgRuntimeContext()).toEqual({ accountId: '7', orgId: '3' });
  expect(() => requireOrgRuntimeCapability(able, true)).not.toThrow();
  // The bare string matters: `includes` would find the capability in it as a substring, so only
  // the `Array.isArray` check turns it down.
  for (const answer of [null, {}, { runtime_policy_capabilities: 'org-fixed-payment-v1' }]) {
    expect(() => requireOrgRuntimeCapability(answer, true)).toThrow('org-runtime-policy-unavailable');
    expect(() => requireOrgRuntimeCapability(answer, false)).not.toThrow();
  }
  const env: NodeJS.ProcessEnv = {};
  injectOrgRuntimePolicy(env);
  expect(env).toEqual({ QUORVEL_ORG_RUNTIME_POLICY: 'fixed-payment-v1' });
});

test('no engine starts for an organisation while its root and the login disagree', () => {
  using _profile = openProfile({ owner });
  // Account 8 is logged in while the root belongs to 7, so the context throws rather than
  // returning null.
  saveSessionForAccount('tok', '8');
  expect(() => injectOrgRuntimePolicy({})).toThrow('org-runtime-context-unavailable');
  saveSessionForAccount('tok', '7');
  const lease = captureOrgRuntimeLease();
  expect(lease()).toBe(true);
  clearSession();
  // The context now throws inside the lease, which counts that as a change.
  expect(lease()).toBe(false);
  saveSessionForAccount('tok', '7');
  // The login fits again, so only the root's recovery can make the next call throw.
  requireRootRecovery('read-failed');
  expect(currentOrgRuntimeContext).toThrow('org-runtime-context-unavailable');
});

test('outside an organisation nothing is asked of the engine', () => {
  using _profile = openProfile();
  const lease = captureOrgRuntimeLease();
  invalidateRootEpoch();
  expect(lease()).toBe(true);
  expect(() => requireOrgRuntimeCapability(null, true)).not.toThrow();
});
