import { expect, test, vi } from 'vitest';
import { createLoginRenewal, type LoginRenewalParts } from './login.ts';

/** The servers of "work" hold the `given` token; the active profile has a key of its own unless `managed`. */
function processes(
  given: string | null,
  { managed = false, arrival }: { managed?: boolean; arrival?: Promise<void> } = {},
) {
  const state = { token: 'old' as string | null, issued: 'new' as string | null, given };
  const isStale = () => state.given !== state.token;
  const parts = {
    forgetTokens() {
      state.token = null;
    },
    heldToken: () => state.token,
    async provision(profile) {
      await arrival;
      if (managed || profile) state.token = state.issued;
      return managed || profile !== undefined;
    },
    isServiceSilent: () => state.issued === null,
    staleDashboards: () => (isStale() ? ['work'] : []),
    staleGateways: async () => (isStale() ? ['work'] : []),
    agentsOnRelay: () => ['work'],
    stopDashboards: vi.fn(async () => ({ clean: true })),
    stopGateway: vi.fn(async () => true),
    renewServersWhenIdle: vi.fn(),
    renewGatewayWhenIdle: vi.fn(),
    managedRelayActive: () => managed,
    setManagedLoginRequired() {},
  } satisfies LoginRenewalParts;
  return { state, parts, ...createLoginRenewal(parts) };
}

test.each([true, false])('a sign-out ends everything at once (all end: %s)', async (stops) => {
  const { parts, revertAfterLogout } = processes('old');
  parts.stopGateway.mockResolvedValue(stops);
  expect(await revertAfterLogout()).toEqual({ workersClean: true, gatewaysClean: stops });
  expect(parts.stopDashboards).toHaveBeenCalledWith(['work']);
  expect(parts.stopGateway).toHaveBeenCalledWith('work');
});

test.each([
  ['the same token is no reason to renew anybody', 'old', 0],
  ['with a new one everybody follows when idle', 'new', 1],
])('after a change of the model, %s', async (_, issued, renewed) => {
  const { state, parts, provisionAfterChange } = processes('old', { managed: true });
  state.issued = issued;
  await provisionAfterChange('default');
  expect(parts.renewServersWhenIdle).toHaveBeenCalledTimes(renewed);
  expect(parts.renewGatewayWhenIdle).toHaveBeenCalledTimes(renewed);
  expect(parts.stopDashboards).not.toHaveBeenCalled();
});

test('a sign-in doesn’t wait for a token service that keeps silent, and gateways get the token once it is there', async () => {
  vi.useFakeTimers();
  const arrival = Promise.withResolvers<void>();
  const { parts, reprovisionAfterLogin } = processes(null, { arrival: arrival.promise });
  const signedIn = reprovisionAfterLogin();
  await vi.advanceTimersByTimeAsync(3000);
  vi.useRealTimers();
  expect(await signedIn).toBe(false);
  expect(parts.renewGatewayWhenIdle).not.toHaveBeenCalled();
  arrival.resolve();
  await vi.waitFor(() => expect(parts.renewGatewayWhenIdle).toHaveBeenCalledWith('work'));
});

test.each([
  ['leaves another profile’s gateway its token', 'new'],
  ['without a network takes no token away', null],
])('a start %s', async (_, issued) => {
  const { state, parts, provisionAtStart } = processes('new');
  Object.assign(state, { token: null, issued });
  await provisionAtStart();
  expect(parts.renewGatewayWhenIdle).not.toHaveBeenCalled();
});
