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

test.each([
  ['the same token ends nobody’s chat', 'old', true, [], 'old'],
  ['a new token ends the servers that hold the old one', 'new', true, ['work'], 'new'],
  ['a worker that resists costs everybody the token', 'new', false, ['work'], null],
])('after a change of the model, %s', async (_, issued, clean, expected, held) => {
  let token: string | null = 'old';
  const stopped: string[] = [];
  const { provisionAfterChange } = createLoginRenewal({
    forgetTokens() {
      token = null;
    },
    heldToken: () => token,
    async provision() {
      token = issued;
      return true;
    },
    staleDashboards: () => ['work'],
    staleGateways: async () => [],
    async stopDashboards(profiles) {
      stopped.push(...profiles);
      return { clean };
    },
    stopGateway: async () => true,
    restartGateway: async () => true,
    hasRestartableModelSelection: () => true,
    gatewaysAwaitingRestart: new Set(),
    managedRelayActive: () => true,
    setManagedLoginRequired() {},
  });
  expect([await provisionAfterChange('default'), stopped, token]).toEqual([clean, expected, held]);
});
