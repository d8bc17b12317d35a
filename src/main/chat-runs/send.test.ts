/*
 * Checks which transport carries a turn whose conversation pins a model of its own. The modules
 * around the choice are mocked and read one shared object, so a case first sets the place and the
 * key there and then sends. The two transports are bare mocks, and the one that was called is the
 * result. The local cases also need a real configuration file, written to a test home.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { CheckedRoute } from '../../shared/models/model-route.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { createSendMessage } from './send.ts';
import { sendMessageViaApi } from './transports/api-stream.ts';
import { sendMessageViaCli } from './transports/command-line.ts';
import type { ChatStreamCallbacks } from './turn.ts';

/**
 * Hoisted, because vitest lifts the mock factories above the imports, and they refer to these
 * values.
 */
const world = vi.hoisted(() => ({ place: 'local' as 'local' | 'ssh' | 'http', hasOwnKey: false }));
const defaultOf = vi.hoisted(() => (model: string) => ({
  provider: 'custom',
  model,
  baseUrl: 'http://127.0.0.1:8000/v1',
}));

vi.mock(import('../engine-state/index.ts'), async (real) => ({
  ...(await real()),
  enginePlace: () => world.place,
  isRemoteMode: () => world.place !== 'local',
}));
vi.mock('../cloud/index.ts', () => ({
  currentOrgRuntimeContext: () => null,
  // Null only for an override on the user's own key. Without an override the profile still counts
  // as relayed, so the two calls in the route comparison can differ.
  managedRelayEnv: (_: string, override?: object) => (override && world.hasOwnKey ? null : {}),
}));
vi.mock('../gateway/index.ts', () => ({
  ensureInitialized() {},
  isGatewayRunning: () => true,
  chatApiReadyProbe: () => true,
  setApiCacheFor() {},
  recordedGatewayPid() {},
}));
vi.mock('../remote/index.ts', () => ({
  sshDefaultModel: { read: async () => defaultOf('ssh') },
  httpDefaultModel: { read: async () => defaultOf('http') },
}));
vi.mock('./transports/api-stream.ts', () => ({ sendMessageViaApi: vi.fn() }));
vi.mock('./transports/command-line.ts', () => ({ sendMessageViaCli: vi.fn() }));

const home = useTestHome();
// The cases count calls of the same mocks, so a count left from one would fail the next.
afterEach(() => void vi.clearAllMocks());

function send(override: CheckedRoute) {
  const turn = { message: 'hi', profile: 'default', history: [], attachments: [], override };
  return createSendMessage(vi.fn(), vi.fn())(
    { ...turn, signal: new AbortController().signal },
    {} as ChatStreamCallbacks,
  );
}

test.each(['ssh', 'http'] as const)(
  'over %s a chat’s own model is compared with that engine’s default',
  async (place) => {
    world.place = place;
    await send(defaultOf(place));
    // Only the model's name differs from the default here. The refusal comes before any transport
    // is called, so the count below is still the one of the first send.
    await expect(send(defaultOf('small'))).rejects.toThrow('session-model-override-requires-dashboard');
    expect(sendMessageViaApi).toHaveBeenCalledOnce();
  },
);

test.each([
  ['the managed default goes through the gateway', 'large', false, sendMessageViaApi],
  ['another managed model does not', 'small', false, sendMessageViaCli],
  ['nor does the same model on the user’s own key', 'large', true, sendMessageViaCli],
])('pinned without an address, %s', async (_, model, hasOwnKey, road) => {
  // The place is set again, since the cases above leave it remote.
  Object.assign(world, { place: 'local', hasOwnKey });
  home.write('config.yaml', 'model: { provider: deepseek, default: large, base_url: "https://relay.example/v1" }\n');
  await send({ provider: 'deepseek', model, baseUrl: '' });
  expect(road).toHaveBeenCalledOnce();
});
