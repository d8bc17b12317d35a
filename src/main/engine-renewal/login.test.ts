import { expect, test } from 'vitest';
import { createLoginRenewal, type LoginRenewalParts } from './login.ts';

test.each<[string, Partial<LoginRenewalParts>, boolean, string[], string[]]>([
  ['both come back', {}, true, ['default', 'work'], []],
  ['none, while one doesn’t end', { stopGateway: async (profile) => profile === 'work' }, false, [], []],
  [
    'one without a model waits',
    { hasRestartableModelSelection: (name) => name === 'work' },
    false,
    ['work'],
    ['default'],
  ],
])('gateways that hold the token after a sign-out: %s', async (_, given, gatewaysClean, expected, waiting) => {
  const restarted: string[] = [];
  const gatewaysAwaitingRestart = new Set<string>();
  let token = true;
  const { revertAfterLogout } = createLoginRenewal({
    forgetTokens() {
      token = false;
    },
    heldToken: () => null,
    provision: async () => false,
    staleDashboards: () => [],
    staleGateways: async () => (token ? [] : ['default', 'work']),
    stopDashboards: async () => ({ clean: true }),
    stopGateway: async () => true,
    restartGateway: async (profile) => restarted.push(profile) > 0,
    hasRestartableModelSelection: () => true,
    gatewaysAwaitingRestart,
    managedRelayActive: () => true,
    setManagedLoginRequired() {},
    ...given,
  });
  expect(await revertAfterLogout()).toEqual({ workersClean: true, gatewaysClean });
  expect([restarted, [...gatewaysAwaitingRestart]]).toEqual([expected, waiting]);
});
