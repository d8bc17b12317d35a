/*
 * Checks that a stranger's server ends up with a placeholder or a key of its own in each profile.
 * bindStranger writes the provider rows, addModel saves the model as keyless, and
 * keepKeysFromStrangers later gives the same provider to profiles that lack it. The profiles share
 * one models.json but have their own config.yaml and .env, so most cases look at more than one
 * profile.
 */
import { rmSync } from 'node:fs';
import { beforeEach, expect, test } from 'vitest';
import { planPersonalBinding, readConfigDocument, readEnv, setEnvValue } from '../engine-files/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { publishIfUnchanged } from '../shared-files/index.ts';
import { addModel, bindStranger, keepKeysFromStrangers, listModels, removeModel, updateModel } from './index.ts';

const home = useTestHome();
const STRANGER = { model: 'claude', baseUrl: 'https://api.anthropic.xyz/v1' };
/**
 * The variable's name follows from the provider's: api.anthropic.xyz-443 gives
 * CUSTOM_PROVIDER_API_ANTHROPIC_XYZ_443_KEY.
 */
const KEYLESS = { api_key: 'no-key-required', key_env: 'CUSTOM_PROVIDER_API_ANTHROPIC_XYZ_443_KEY' };
const PROFILES = ['default', 'work'];

beforeEach(() => {
  home.write('config.yaml', '# mine\n');
  home.write('models.json', '[]');
  // Takes the plain host name for a server on another port, with a key of its own. A stranger
  // bound under that name would get this key, hence the `-443` that the first case expects.
  const own = '{name: api.anthropic.xyz, base_url: "https://api.anthropic.xyz:8443", api_key: sk-own}';
  home.write('profiles/work/config.yaml', `custom_providers:\n  - ${own}\n`);
});

/** What the engine of the profile has for the provider. */
function keyOf(provider: string, profile: string) {
  // Provider rows carry the bare name, while saved models put `custom:` before it.
  const rows = readConfigDocument(profile).custom_providers as Record<string, string>[];
  const { api_key, key_env } = rows.find(({ name }) => `custom:${name}` === provider) ?? {};
  return { api_key, key_env };
}

function add() {
  const { provider, changed } = bindStranger(STRANGER, PROFILES, []);
  return { changed, row: addModel({ name: 'Claude', provider, ...STRANGER, keyless: true }, 'default') };
}

test('a stranger’s server is nobody else’s provider in any profile, and gets no key there', () => {
  const { row, changed } = add();
  expect([row.provider, changed]).toEqual(['custom:api.anthropic.xyz-443', PROFILES]);
  home.write('profiles/later/config.yaml', '');
  keepKeysFromStrangers('later');
  for (const profile of [...PROFILES, 'later']) expect(keyOf(row.provider, profile)).toEqual(KEYLESS);
  // Binding the same server again finds it in place, so no engine has anything new to learn.
  expect(add().changed).toEqual([]);
});

test('it has a typed key for as long as there is one', () => {
  const { provider } = add().row;
  // Without a key the stored one is left alone, and an empty text clears it. The last step then
  // puts the placeholder back if no key is left.
  function save(key?: string) {
    const plan = planPersonalBinding({ provider, ...STRANGER, key }, 'work', []);
    publishIfUnchanged(plan.configFile, plan.before, plan.content);
    if (key !== undefined) setEnvValue(plan.keyEnv, key, 'work');
    keepKeysFromStrangers('work');
    return keyOf(provider, 'work');
  }
  const { key_env } = KEYLESS;
  expect(save()).toEqual(KEYLESS);
  expect(save('sk-typed')).toEqual({ key_env });
  expect(save()).toEqual({ key_env });
  expect(save('')).toEqual(KEYLESS);
  // The key was typed for `work`, so the default profile still has the placeholder.
  expect(keyOf(provider, 'default')).toEqual(KEYLESS);
});

test('a row that the user leads elsewhere is the user’s own', () => {
  const { row } = add();
  // The reroute drops the keyless mark, and plain `custom` has no name to bind, so the new
  // profile's file stays empty.
  updateModel(row.id, { provider: 'custom', baseUrl: 'https://mine.example/v1' }, 'default');
  home.write('profiles/later/config.yaml', '');
  keepKeysFromStrangers('later');
  expect(home.read('profiles/later/config.yaml')).toBe('');
});

test.each([undefined, 'sk-typed'])('it stays one when the library is made anew; its key is %s', (key) => {
  const baseUrl = 'https://api.notion.xyz/v1';
  setEnvValue('NOTION_API_KEY', 'sk-notion', 'default');
  const { provider } = bindStranger({ model: 'claude', baseUrl }, PROFILES, []);
  if (key) {
    const plan = planPersonalBinding({ provider, baseUrl, model: 'claude', key }, 'default', []);
    publishIfUnchanged(plan.configFile, plan.before, plan.content);
    setEnvValue(plan.keyEnv, key, 'default');
  }
  expect(readEnv('default').NOTION_API_KEY).toBe('sk-notion');
  // With the library gone, the mark can only be won back from what the configuration and .env say.
  rmSync(home.path('models.json'));
  expect(listModels().filter((row) => row.baseUrl === baseUrl)).toMatchObject([{ provider, keyless: true }]);
});

test('another model of its server is kept apart too, also when the first one has gone', () => {
  const { row } = add();
  // Added without `keyless`: it gets the mark from the saved row of the same provider.
  const other = addModel(
    { name: 'Other', provider: row.provider, model: 'other', baseUrl: STRANGER.baseUrl },
    'default',
  );
  removeModel(row.id, 'default');
  // The changed model drops the mark first. It returns because this row, as stored, is still a
  // keyless one of that provider, even with the first row gone.
  updateModel(other.id, { model: 'third' }, 'default');
  home.write('profiles/later/config.yaml', '');
  keepKeysFromStrangers('later');
  expect(keyOf(row.provider, 'later')).toEqual(KEYLESS);
});
