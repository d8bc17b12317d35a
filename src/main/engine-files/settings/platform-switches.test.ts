/*
 * Checks the switch of a messaging platform from both sides: how `editPlatformSwitch` changes the
 * text of `config.yaml`, and how `getPlatformEnabled` weighs that switch against the credentials
 * in `.env`. The edits are compared as whole texts, so comments, indentation and line ends count
 * too.
 */
import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { MESSAGING_PLATFORM_CATALOG } from '../../../shared/messaging/catalog.ts';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { editConfig } from './config-file.ts';
import { isPlatformEnvKey } from './messenger-keys.ts';
import { editPlatformSwitch, getPlatformEnabled } from './platform-switches.ts';

const home = useTestHome();
const switchSlack = (enabled: boolean) =>
  editConfig(null, (config) => editPlatformSwitch(config, 'slack', enabled), { create: true });

// Where `enabled` is the block's only field, switching on sets the block to null, which leaves the
// bare `slack:` header. The `enabled` under `dm` is another setting, so the platform's own is
// added at the block's indent of three spaces.
test.each<[name: string, before: string, enabled: boolean, after: string]>([
  ['no block, off', 'a: 1', false, 'a: 1\nslack:\n  enabled: false'],
  ['no block, on', 'a: 1\n', true, 'a: 1\n'],
  ['bare header, off', 'slack: # c\nb: 1\n', false, 'slack: # c\n  enabled: false\nb: 1\n'],
  ['the only setting, on', 'slack:\n  enabled: false\nb: 1\n', true, 'slack:\nb: 1\n'],
  ['empty braces, on', 'slack: {}  # c\nb: 1\n', true, 'slack: {enabled: true}  # c\nb: 1\n'],
  [
    'a switch deeper down',
    'slack:\n   dm:\n      enabled: true\n',
    false,
    'slack:\n   dm:\n      enabled: true\n   enabled: false\n',
  ],
  ['a switch with a comment', 'slack:\n  enabled: true # c\n  x: 1\n', false, 'slack:\n  enabled: false # c\n  x: 1\n'],
  ['braces', 'slack: {enabled: false, x: 1}\n', true, 'slack: {x: 1}\n'],
  ['lines that end in CR LF', 'slack:\r\n  x: 1\r\n  enabled: false\r\nb: 1\r\n', true, 'slack:\r\n  x: 1\r\nb: 1\r\n'],
])('%s', (_, before, enabled, after) => {
  home.write('config.yaml', before);
  switchSlack(enabled);
  expect(home.read('config.yaml')).toBe(after);
});

test('without a file only switching off makes one', () => {
  // Switching on only takes a switch away, and here there is none to take.
  switchSlack(true);
  expect(existsSync(home.path('config.yaml'))).toBe(false);
  switchSlack(false);
  expect(home.read('config.yaml')).toBe('slack:\n  enabled: false\n');
});

test('the switch decides, else whether the platform is set up', () => {
  home.write('config.yaml', 'slack:\n  enabled: false\ndiscord:\n  enabled: true\n');
  // Slack has a token, but its switch says false; Discord is on by its switch alone. "On" counts
  // because values are lowercased first, while a key ending in `_ENABLED` with "false" is set and
  // still means off.
  home.write('.env', 'SLACK_BOT_TOKEN=x\nTELEGRAM_BOT_TOKEN=x\nWEBHOOK_ENABLED=On\nWHATSAPP_ENABLED=false\n');
  const on = Object.entries(getPlatformEnabled()).flatMap(([id, enabled]) => (enabled ? [id] : []));
  expect(on).toEqual(['telegram', 'discord', 'webhook']);
});

test('each key of a messenger counts as one, or the copy of an agent would answer the same bot', () => {
  // `withoutMessengers` removes just the keys that `isPlatformEnvKey` accepts, so a catalog key
  // that its pattern misses would stay in the copy.
  const keys = MESSAGING_PLATFORM_CATALOG.flatMap(({ variables }) => variables.map(({ key }) => key));
  expect(keys.filter((key) => !isPlatformEnvKey(key))).toEqual([]);
});
