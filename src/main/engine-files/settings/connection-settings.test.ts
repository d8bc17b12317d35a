/*
 * Exercises the connection settings and the `desktop.json` beneath them in a test home: defaults,
 * the endpoint's revision, sealing of the remote key, and what happens to an unreadable file.
 * Several settings objects may share that one file, each with its own keyring state, which is how
 * a locked keyring is played. A keyring has to be handed over before a key can be saved.
 */
import { statSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { createConnectionSettings, resolveConnectionApiKeyUpdate } from './connection-settings.ts';
import { changeDesktopConfig, readDesktopConfig } from './desktop-config.ts';

const home = useTestHome();
const reversed = (text: string) => [...text].reverse().join('');
/**
 * Reversing is enough of a seal here: the stored form differs from the key, and `decrypt` gets it
 * back.
 */
const keyring = {
  available: () => true,
  encrypt: (text: string) => Buffer.from(reversed(text)),
  decrypt: (bytes: Uint8Array) => reversed(Buffer.from(bytes).toString()),
};

test('empty and zero settings take their defaults', () => {
  // Port 0 is falsy and so gives way to 22, just as a missing one does.
  home.write('desktop.json', '{"sshConfig": {"port": 0, "host": "h"}, "remoteChatTransport": "carrier-pigeon"}');
  expect(createConnectionSettings().getConnectionConfig()).toEqual({
    mode: 'local',
    remoteUrl: '',
    apiKey: '',
    remoteChatTransport: 'auto',
    sshChatTransport: 'auto',
    ssh: { host: 'h', port: 22, username: '', keyPath: '', remotePort: 8642, localPort: 18642 },
  });
});

test('the revision follows the endpoint, and is the same again whenever that is', () => {
  // One object for the whole test, because each draws its own random key for the revisions and
  // those of two objects would differ.
  const settings = createConnectionSettings();
  settings.keepRemoteKeyIn(keyring);
  const set = (change: object) => {
    settings.setConnectionConfig({ ...settings.getConnectionConfig(), ...change });
    return settings.getPublicConnectionConfig().identityRevision;
  };
  const remote = set({ mode: 'remote', remoteUrl: 'https://a.example', apiKey: 'k' });
  expect(remote).toMatch(/^[0-9a-f]{48}$/);
  // The transport isn't part of what is hashed, and the `/v1` below is reduced to the same engine
  // address.
  expect(set({ remoteChatTransport: 'legacy' })).toBe(remote);
  expect(set({ remoteUrl: 'https://a.example/v1' })).toBe(remote);
  expect(set({ mode: 'ssh' })).not.toBe(remote);
  expect(set({ mode: 'remote' })).toBe(remote);
  expect(set({ apiKey: 'other' })).not.toBe(remote);
  expect(set({ remoteUrl: 'https://b.example', apiKey: 'k' })).not.toBe(remote);
  // Back at the first address with the first key, the hash has the same input again.
  expect(set({ remoteUrl: 'https://a.example' })).toBe(remote);
});

test('the remote key is sealed, and reaches neither the file nor the page', () => {
  home.write('desktop.json', '{"remoteApiKey": "clear", "locale": "zh-CN"}');
  const settings = createConnectionSettings();
  expect(settings.getConnectionConfig().apiKey).toBe('clear');
  const save = () => settings.setConnectionConfig({ ...settings.getConnectionConfig(), apiKey: 'secret' });
  // Refused before the file is touched, as no keyring has been handed over yet.
  expect(save).toThrow();
  expect(home.read('desktop.json')).not.toContain('secret');
  // A keyring that is known but unavailable lets the key be stored in the clear.
  settings.keepRemoteKeyIn({ ...keyring, available: () => false });
  save();
  expect(home.read('desktop.json')).toContain('"secret"');
  settings.keepRemoteKeyIn(keyring);
  save();
  expect(settings.getConnectionConfig().apiKey).toBe('secret');
  expect(settings.getPublicConnectionConfig()).toMatchObject({ hasApiKey: true, apiKeyLength: 6 });
  // Saving with a working keyring drops the clear field as well, so neither the old key nor the
  // new one is left.
  expect(home.read('desktop.json') + JSON.stringify(settings.getPublicConnectionConfig())).not.toMatch(/clear|secret/);
  expect(readDesktopConfig().locale).toBe('zh-CN');
  if (process.platform !== 'win32') expect(statSync(home.path('desktop.json')).mode & 0o777).toBe(0o600);
});

test('a key that can not be opened now outlasts other changes, but not another server', () => {
  const settings = createConnectionSettings();
  settings.keepRemoteKeyIn(keyring);
  const save = (at: typeof settings, change: object) =>
    at.setConnectionConfig({ ...at.getConnectionConfig(), ...change });
  save(settings, { mode: 'remote', remoteUrl: 'https://a.example', apiKey: 'secret' });
  // This object never gets a keyring, so the sealed key reads as empty and is saved back as empty.
  const locked = createConnectionSettings();
  // The trailing slash still means the same server, so the sealed key is carried over.
  save(locked, { remoteChatTransport: 'legacy', remoteUrl: 'https://a.example/' });
  expect(settings.getConnectionConfig()).toMatchObject({ apiKey: 'secret', remoteChatTransport: 'legacy' });
  // For another server the sealed key is dropped, lest it be sent there.
  save(locked, { remoteUrl: 'https://b.example' });
  expect(settings.getConnectionConfig().apiKey).toBe('');
});

test('settings that can not be read are kept beside the new ones', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  home.write('desktop.json', '{"remoteUrl": "https://a.exa');
  expect(readDesktopConfig()).toEqual({});
  changeDesktopConfig((config) => ({ ...config, locale: 'en' }));
  expect(readDesktopConfig()).toEqual({ locale: 'en' });
  // The warning's last argument is the path of the copy; the home folder and the separator are cut
  // off for `home.read`.
  const copy = String(warn.mock.calls[0]?.at(-1));
  expect(home.read(copy.slice(home.path().length + 1))).toBe('{"remoteUrl": "https://a.exa');
});

// Each row gives the new address, the text typed and the key expected, starting from the key `old`
// stored for the first server.
test.each([
  ['typed anew', 'https://b.example', ' new ', 'new'],
  ['left out', 'https://a.example/', undefined, 'old'],
  ['left out for another way of writing the address', 'https://A.example/api/', undefined, 'old'],
  ['left out for another engine on the same host', 'https://a.example/ada', undefined, ''],
  ['emptied', 'https://a.example/', '', ''],
  ['sent back as dots', 'https://a.example', '•••', 'old'],
  ['left out for another server', 'https://b.example', undefined, ''],
])('the key to store when it was %s', (_, url, typed, expected) => {
  const current = {
    ...createConnectionSettings().getConnectionConfig(),
    remoteUrl: 'https://a.example/v1',
    apiKey: 'old',
  };
  // An empty text counts as typed and removes the key, while `undefined` and dots leave the
  // decision to the address comparison.
  expect(resolveConnectionApiKeyUpdate(current, 'remote', url, typed)).toBe(expected);
});
