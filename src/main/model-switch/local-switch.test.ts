/*
 * Changes the default model through createLocalSwitch, with fake dashboards, renewal and proof but
 * files in a test home. The tests follow a key that stood beside the old default, the retry of the
 * gateway, and the order in which the proof waits for others.
 */
import { expect, test, vi } from 'vitest';
import type { Dashboards } from '../dashboard/index.ts';
import { readConfigDocument, setModelConfig } from '../engine-files/index.ts';
import type { EngineRenewal } from '../engine-renewal/index.ts';
import { assertProfileRuntimeStartAllowed, beginProfileRuntimeTransition } from '../engine-state/index.ts';
import { privateServerClients, retryGateway } from '../gateway/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { createLocalSwitch } from './local-switch.ts';

const route = vi.hoisted(() => ({ provider: 'custom', model: 'practice', baseUrl: 'http://127.0.0.1:1/v1' }));

vi.mock(import('../accounts/index.ts'), async (real) => ({ ...(await real()), rootUnavailable: () => false }));
vi.mock(import('../gateway/index.ts'), async (real) => ({
  ...(await real()),
  retryGateway: vi.fn(),
}));
const proved = { dashboardReady: true, modelOptions: { ...route, apiMode: 'chat_completions' as const } };
/**
 * Hoisted for the mock factory below, and kept by name so that the last test can tell whether the
 * proof has begun.
 */
const verify = vi.hoisted(() => vi.fn());
vi.mock(import('./proof/verify.ts'), () => ({
  verifyDashboardModelRoute: verify.mockImplementation(async () => proved),
}));

const home = useTestHome();

test.each([
  ['is written there alone', '', 'sk-beside'],
  ['stands in .env too', 'LAB_API_KEY=sk-beside\n', undefined],
])('a key beside a plain default whose server has no name stays with that server, if it %s', async (_, env, kept) => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const base_url = 'https://llm.lab.invalid/v1';
  home.write('.env', env);
  const fields = JSON.stringify({ provider: 'custom', default: 'm', base_url, api_key: 'sk-beside' });
  // The provider list is an alias of another YAML node, so a row has to be added to something
  // other than a plain list. JSON is valid as a YAML flow mapping.
  home.write('config.yaml', `mine: &mine []\ncustom_providers: *mine\nmodel: ${fields}\n`);
  const renewal = { whenPrivateServerRenewed: async () => {} } as unknown as EngineRenewal;
  const dashboards = { getPrivateServerClient: () => ({ needsRelayRestart: () => false }) } as unknown as Dashboards;
  await createLocalSwitch(dashboards, renewal).setLocalModelConfigDetailed(route, 'default');
  const { custom_providers, model } = readConfigDocument() as Record<string, unknown>;
  expect(model).toMatchObject({ base_url: route.baseUrl });
  expect(model).not.toHaveProperty('api_key');
  // A key found only beside the default moves into a row named after its host; one that .env holds
  // too needs no row.
  expect(custom_providers).toEqual(kept ? [{ name: 'llm.lab.invalid', base_url, model: 'm', api_key: kept }] : []);
});

test('a gateway that waits for a model comes back also when the saved one is chosen', async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const dashboards = { getPrivateServerClient: () => ({ needsRelayRestart: () => false }) } as unknown as Dashboards;
  const { setLocalModelConfigDetailed } = createLocalSwitch(dashboards, {} as EngineRenewal);
  const choose = async () => (await setLocalModelConfigDetailed(route, 'default')).code;
  // Saved beforehand, so that choosing the same route leaves nothing to write.
  setModelConfig(route, 'default');
  expect(await choose()).toBe('unchanged');
  // The retry depends on a successful outcome and not on a write, so it comes with 'unchanged'
  // too.
  expect(retryGateway).toHaveBeenCalledWith('default');
});

test('the proof waits for the answer that the private server gives, and for whoever renews the profile’s engine', async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  // Held open by the test, so that the switch stays between its request for a renewal and the
  // proof.
  const answered = Promise.withResolvers<void>();
  const renewal = {
    renewPrivateServerWhenIdle: vi.fn(async () => 'waiting' as const),
    whenPrivateServerRenewed: () => answered.promise,
  };
  // A client that needs a restart is what makes the switch ask for the renewal awaited below.
  privateServerClients.set('default', { needsRelayRestart: () => true } as never);
  const dashboards = { getPrivateServerClient: () => assertProfileRuntimeStartAllowed('default') };
  const { setLocalModelConfigDetailed } = createLocalSwitch(dashboards as never, renewal as never);
  const outcome = setLocalModelConfigDetailed(route, 'default');
  await vi.waitFor(() => expect(renewal.renewPrivateServerWhenIdle).toHaveBeenCalled());
  // Begun before the answer arrives: the switch looks for a transition only after that answer, and
  // would otherwise find none and go on to the proof.
  const lease = beginProfileRuntimeTransition('default');
  answered.resolve();
  // Pending promise callbacks run before setImmediate, which gives a proof that didn't wait the
  // time to show itself.
  await new Promise(setImmediate);
  expect(verify).not.toHaveBeenCalled();
  lease?.release();
  expect(await outcome).toMatchObject({ ok: true });
});
