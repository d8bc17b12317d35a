/*
 * Calls the handlers of createModelSwitch directly, on files in a test home. It checks that a
 * write for an unknown profile fails before a folder is made, and that a generated server key is
 * both saved and announced.
 */
import { existsSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { readEnv } from '../engine-files/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { createModelSwitch, type ModelSwitchDeps } from './handlers.ts';

vi.mock(import('../accounts/index.ts'), async (real) => ({ ...(await real()), rootUnavailable: () => false }));
// The lease holds throughout, or set-model-config would end in 'root-locked' before it reaches the
// profile check.
vi.mock(import('../roots/index.ts'), async (real) => ({ ...(await real()), captureRootLease: () => () => true }));

const home = useTestHome();

test.each([
  ['set-env', ['OPENAI_API_KEY', 'sk-one']],
  ['set-model-config', ['custom', 'practice', 'http://127.0.0.1:1/v1']],
  ['reset-auxiliary-config', []],
  ['generate-api-server-key', []],
])('%s does not bring a deleted profile back', async (channel, values) => {
  const { local, everywhere } = createModelSwitch({} as ModelSwitchDeps).handlers;
  const handler = Reflect.get({ ...everywhere, ...local }, channel);
  // The async wrapper turns a synchronous throw, as from set-env, into a rejection like that of
  // set-model-config.
  await expect(async () => handler(...values, 'gone')).rejects.toThrow('profile-not-found');
  expect(existsSync(home.path('profiles', 'gone'))).toBe(false);
});

test('the chats hear of a new server key although no gateway runs', async () => {
  const send = vi.fn(() => true);
  const { everywhere } = createModelSwitch({ send } as unknown as ModelSwitchDeps).handlers;
  const generate = Reflect.get({ ...everywhere }, 'generate-api-server-key' as string);
  const { key } = await generate('default');
  expect(readEnv().API_SERVER_KEY).toBe(key);
  expect(send.mock.calls).toEqual([['chat-readiness-invalidated']]);
});
