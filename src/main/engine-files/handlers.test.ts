import { chmodSync, existsSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import type { engineFilesChannels } from '../../bridge/channels/engine-files.ts';
import type { Handlers } from '../../bridge/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { createEngineFilesHandlers } from './handlers.ts';
import { createConnectionSettings } from './settings/connection-settings.ts';

const home = useTestHome();
const settings = createConnectionSettings();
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
  const { everywhere, local } = createEngineFilesHandlers(deps);
  return ({ ...everywhere, ...local }[channel] as (...args: unknown[]) => unknown)(...args);
}

test('what the agent wrote while the user was editing stays', () => {
  for (const file of ['memories/MEMORY.md', 'memories/USER.md', 'SOUL.md']) home.write(file, 'by the agent');
  expect(() => ask('update-memory-entry', 0, 'mine', 'default', 'old')).toThrow('changed-meanwhile');
  expect(() => ask('remove-memory-entry', 0, 'default', 'old')).toThrow('changed-meanwhile');
  expect(ask('write-user-profile', 'mine', 'default', '')).toEqual({ success: false, error: 'changed-meanwhile' });
  expect(() => ask('write-soul', 'mine', 'default', 'old')).toThrow('changed-meanwhile');
  expect(['memories/MEMORY.md', 'memories/USER.md', 'SOUL.md'].map(home.read)).toEqual(Array(3).fill('by the agent'));
  expect(ask('write-soul', 'mine', 'default', 'by the agent')).toBe(true);
  chmodSync(home.path('SOUL.md'), 0o400);
  expect(() => ask('reset-soul')).toThrow(expect.objectContaining({ code: 'file-read-only' }));
  expect(() => ask('write-soul', 'other')).toThrow(expect.objectContaining({ code: 'file-read-only' }));
});

test('an entry that ends in the delimiter’s sign leaves the next one as it is', () => {
  for (const content of ['one\n§', 'two']) ask('add-memory-entry', content);
  expect(home.read('memories/MEMORY.md')).toBe('one\n§\ntwo');
});

test('a switch is written as a boolean, into a file that was missing, and renews the processes once', async () => {
  for (const on of [false, false]) expect(await ask('set-config', 'network.force_ipv4', on)).toBe(true);
  expect(home.read('config.yaml')).toBe('network:\n  force_ipv4: false\n');
  expect(deps.networkChanged.mock.calls).toEqual([['default']]);
  expect(await ask('set-config', '.', 'nowhere')).toBe(false);
  chmodSync(home.path('config.yaml'), 0o400);
  await expect(ask('set-config', 'network.force_ipv4', true)).rejects.toMatchObject({ code: 'file-read-only' });
});

test('no write brings back a deleted profile', () => {
  expect(() => ask('add-memory-entry', 'a', 'gone')).toThrow('profile-not-found');
  expect(() => ask('set-profile-color', 'gone', '#3498DB')).toThrow('profile-not-found');
  expect(existsSync(home.path('profiles/gone'))).toBe(false);
});

test('memory entries keep their places', async () => {
  home.write('memories/MEMORY.md', 'a\n§\n\n§\nb');
  expect(await ask('read-memory')).toMatchObject({
    memory: {
      exists: true,
      entries: [
        { index: 0, content: 'a' },
        { index: 2, content: 'b' },
      ],
      charLimit: 2200,
    },
    stats: { totalSessions: 0, totalMessages: 0 },
  });
  expect(await ask('update-memory-entry', 1, 'x')).toBe(false);
  expect(await ask('update-memory-entry', 2, 'b ')).toBe(true);
  expect(await ask('update-memory-entry', 2, 'B')).toBe(true);
  expect(await ask('add-memory-entry', ' c ')).toBe(true);
  expect(await ask('remove-memory-entry', 0)).toBe(true);
  expect(home.read('memories/MEMORY.md')).toBe('B\n§\nc');
});

test("over SSH the files here are not the engine's", () => {
  settings.setConnectionConfig({ ...settings.getConnectionConfig(), mode: 'ssh' });
  const { everywhere, ssh } = createEngineFilesHandlers(deps);
  expect({ ...everywhere, ...ssh }).not.toHaveProperty('set-config');
  expect(ask('get-connection-config')).toMatchObject({ mode: 'ssh' });
});

test('a mode that nobody knows means this machine', () => {
  home.write('desktop.json', '{"connectionMode": "Local"}');
  expect(ask('get-connection-config')).toMatchObject({ mode: 'local' });
});
