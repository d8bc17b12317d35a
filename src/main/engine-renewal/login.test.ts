import { expect, test, vi } from 'vitest';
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
    gatewaysOnRelay: async () => [],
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
    gatewaysOnRelay: async () => [],
    stopGateway: async () => true,
    restartGateway: async () => true,
    hasRestartableModelSelection: () => true,
    gatewaysAwaitingRestart: new Set(),
    managedRelayActive: () => true,
    setManagedLoginRequired() {},
  });
  expect([await provisionAfterChange('default'), stopped, token]).toEqual([clean, expected, held]);
});

/** The active profile has a key of its own; the gateway of "work" is on the relay, and has `given`. */
function besideOwnKey(given: string | null, arrival?: Promise<void>) {
  const state = { token: null as string | null, given, restarts: 0 };
  const renewal = createLoginRenewal({
    forgetTokens() {},
    heldToken: () => state.token,
    async provision(profile) {
      await arrival;
      if (profile === 'work') state.token = 'token';
      return profile === 'work';
    },
    staleDashboards: () => [],
    staleGateways: async () => (state.given === state.token ? [] : ['work']),
    gatewaysOnRelay: async () => ['work'],
    stopDashboards: async () => ({ clean: true }),
    stopGateway: async () => true,
    async restartGateway() {
      Object.assign(state, { given: state.token, restarts: state.restarts + 1 });
      return true;
    },
    hasRestartableModelSelection: () => true,
    gatewaysAwaitingRestart: new Set(),
    managedRelayActive: () => false,
    setManagedLoginRequired() {},
  });
  return { state, renewal };
}

test('a sign-in doesn’t wait for a token service that keeps silent, and gateways get the token once it is there', async () => {
  const arrival = Promise.withResolvers<void>();
  const { state, renewal } = besideOwnKey(null, arrival.promise);
  const clean = { workersClean: true, gatewaysClean: true };
  expect(await renewal.reprovisionAfterLogin()).toEqual({ switched: false, ...clean });
  arrival.resolve();
  await vi.waitFor(() => expect(state).toMatchObject({ given: 'token', restarts: 1 }));
});

test('a start leaves another profile’s gateway its token', async () => {
  const { state, renewal } = besideOwnKey('token');
  await renewal.provisionAtStart();
  expect(state).toMatchObject({ given: 'token', restarts: 0 });
});

test('a token that comes late reaches the gateway by one restart, however many tell of it', async () => {
  const { state, renewal } = besideOwnKey(null);
  state.token = 'token';
  await Promise.all([renewal.handTokenToGateways(), renewal.handTokenToGateways()]);
  expect(state).toMatchObject({ given: 'token', restarts: 1 });
});
