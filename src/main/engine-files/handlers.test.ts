/*
 * Asks the handlers for the engine's files as the page would, over files in a test home. `ask`
 * builds the handlers anew for each call, but the connection settings and the `networkChanged` spy
 * are shared by the tests, so a mode set in one can still hold in the next.
 */
import { chmodSync, existsSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import type { engineFilesChannels } from '../../bridge/channels/engine-files.ts';
import type { Handlers } from '../../bridge/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { createEngineFilesHandlers } from './handlers.ts';
import { readProfileMeta } from './profiles/profile-meta.ts';
import { createConnectionSettings } from './settings/connection-settings.ts';

const home = useTestHome();
const settings = createConnectionSettings();
/**
 * With encryption unavailable neither function may be called; a call fails the test.
 */
const refuse = () => expect.unreachable();
settings.keepRemoteKeyIn({ available: () => false, encrypt: refuse, decrypt: refuse });
type Channels = Handlers<typeof engineFilesChannels>;

const deps = {
  ...settings,
  getAppLocale: () => 'en',
  engineIsChanging: () => false,
  networkChanged: vi.fn(async () => {}),
};

function ask<Channel extends keyof Channels>(
  channel: Channel,
  ...args: Parameters<Extract<Channels[Channel], (...args: never[]) => unknown>>
) {
  // Only these two groups are within reach of `ask`; the tests for `http` and `ssh` take theirs
  // from the factory.
  const { everywhere, local } = createEngineFilesHandlers(deps);
  return ({ ...everywhere, ...local }[channel] as (...args: unknown[]) => unknown)(...args);
}

test('what the agent wrote while the user was editing stays', () => {
  home.write('SOUL.md', 'by the agent');
  // The third argument is the text the user started from. It is `old` here but the file holds
  // something else, so the write is refused; with the matching text below it goes through.
  expect(() => ask('write-soul', 'mine', 'default', 'old')).toThrow('changed-meanwhile');
  expect(home.read('SOUL.md')).toBe('by the agent');
  expect(ask('write-soul', 'mine', 'default', 'by the agent')).toBe(true);
  chmodSync(home.path('SOUL.md'), 0o400);
  expect(() => ask('reset-soul')).toThrow(expect.objectContaining({ code: 'file-read-only' }));
  expect(() => ask('write-soul', 'other')).toThrow(expect.objectContaining({ code: 'file-read-only' }));
});

test('a switch is written as a boolean, into a file that was missing, and renews the processes once', async () => {
  // The first write changes the value that is read back from missing to `false`, which renews the
  // processes. The second finds `false` before and after, so the spy has one call.
  for (const on of [false, false]) expect(await ask('set-config', 'network.force_ipv4', on)).toBe(true);
  expect(home.read('config.yaml')).toBe('network:\n  force_ipv4: false\n');
  expect(deps.networkChanged.mock.calls).toEqual([['default']]);
  // The answer is whether the value reads back as written, and under this key it does not.
  expect(await ask('set-config', '.', 'nowhere')).toBe(false);
  chmodSync(home.path('config.yaml'), 0o400);
  await expect(ask('set-config', 'network.force_ipv4', true)).rejects.toMatchObject({ code: 'file-read-only' });
});

test('a profile without a picture keeps its colour', () => {
  home.write('desktop-profile.json', '{"color":"#3498DB","avatar":null}');
  expect(readProfileMeta('default')).toEqual({ color: '#3498DB' });
});

test('no write brings back a deleted profile', () => {
  expect(() => ask('set-profile-color', 'gone', '#3498DB')).toThrow('profile-not-found');
  expect(existsSync(home.path('profiles/gone'))).toBe(false);
});

test("over SSH the files here are not the engine's", () => {
  settings.setConnectionConfig({ ...settings.getConnectionConfig(), mode: 'ssh' });
  const { everywhere, ssh } = createEngineFilesHandlers(deps);
  expect({ ...everywhere, ...ssh }).not.toHaveProperty('set-config');
  expect(ask('get-connection-config')).toMatchObject({ mode: 'ssh' });
});

test.each(['', 'far key'])('by address, the key “%s” of the connection tells whether that server has one', (apiKey) => {
  // With an empty connection key this machine has a key of its own, which must not count for the
  // far server.
  home.write('.env', apiKey ? '' : 'API_SERVER_KEY=near\n');
  settings.setConnectionConfig({ ...settings.getConnectionConfig(), mode: 'remote', apiKey });
  const http: Record<string, unknown> = { ...createEngineFilesHandlers(deps).http };
  const status = http['get-api-server-key-status'] as () => unknown;
  expect(status()).toMatchObject({ hasKey: apiKey !== '' });
});

test('a mode that nobody knows means this machine', () => {
  // The capital letter makes this a mode that is not known.
  home.write('desktop.json', '{"connectionMode": "Local"}');
  expect(ask('get-connection-config')).toMatchObject({ mode: 'local' });
});
