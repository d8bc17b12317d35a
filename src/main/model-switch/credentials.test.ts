/*
 * Writes config.yaml, .env and models.json into a test profile, saves or moves a server through
 * the real functions, and reads back which key each agent would send it. The default profile's
 * files lie at the root, those of work under profiles/work/. In most tests keyFor gives the
 * verdict: a key of the server's own, 'no-key-required' for a server that must get none, or
 * 'general' where nothing keeps the engine from its general keys. Where library rows matter,
 * addModel comes before keepKeysFromStrangers.
 */
import { expect, test } from 'vitest';
import { getModelConfig, readConfigDocument, readEnv, setEnvValue, setModelConfig } from '../engine-files/index.ts';
import { addModel, keepKeysFromStrangers, updateModel } from '../model-library/index.ts';
import { useTestProfile } from '../models/profile.fixture.ts';
import { followDeepSeekKey } from './credentials.ts';
import { findServerKey, savePersonalProvider } from './own-servers.ts';

const home = useTestProfile();
const PROFILES = ['default', 'work'];
const RELAY = 'https://relay.example/v1';

test.each([
  ['the relay', RELAY, ['https://api.deepseek.com/v1', RELAY]],
  ["the user's own proxy", 'https://proxy.example/v1', ['https://proxy.example/v1', 'https://proxy.example/v1']],
])('a DeepSeek key comes and goes while the default is at %s', (_, baseUrl, expected) => {
  home.write('.env', `QUORVEL_IDENTITY_URL=https://id.example\nQUORVEL_NEWAPI_BASE_URL=${RELAY}\n`);
  home.write('config.yaml', `model: {provider: deepseek, default: m, base_url: "${baseUrl}"}\n`);
  // Both steps work on one config, so the second starts where the first ended. From the relay, the
  // key moves the default to the vendor, and its removal finds it there and moves it back. The
  // proxy is neither address, so both steps leave it alone.
  const after = ['sk-mine', ''].map((key) => {
    setEnvValue('DEEPSEEK_API_KEY', key);
    followDeepSeekKey(key !== '', 'default');
    return getModelConfig().baseUrl;
  });
  expect(after).toEqual(expected);
});

test('a provider is saved with its key, or not at all', () => {
  home.write('config.yaml', '# mine\n');
  const input = { provider: 'acme', baseUrl: 'https://llm.acme.example/v1', model: 'm' };
  // The NUL character makes the key fail to save. The config must then still be empty, or a
  // provider would be left behind without its key.
  expect(() => savePersonalProvider({ ...input, key: 'a\0b' }, 'default', PROFILES)).toThrow('自配 Key 保存失败');
  expect(readConfigDocument()).toEqual({});
  expect(savePersonalProvider({ ...input, key: 'secret' }, 'default', PROFILES).provider).toBe('custom:acme');
  expect(readEnv()).toEqual({ CUSTOM_PROVIDER_ACME_KEY: 'secret' });
});

/**
 * These hosts differ only in the middle and share the label "com", which the COM_API_KEY of later
 * tests matches. A key found by that label would go to all of them.
 */
const urlOf = (name: string) => `https://llm.${name}.com.invalid/v1`;
/** What the engine of a profile would send to the server: the row's key, else its variable's; a general one for neither. */
function keyFor(baseUrl: string, profile: string): string {
  // The address has to match to the letter. A missing row and a variable without a value both end
  // in 'general', so 'no-key-required' shows up only where it has been written down.
  const rows = readConfigDocument(profile).custom_providers as Record<string, string>[];
  const { api_key, key_env = '' } = rows.find((row) => row.base_url === baseUrl) ?? {};
  return api_key ?? (readEnv(profile)[key_env] || 'general');
}
const keysFor = (...names: string[]) => PROFILES.map((profile) => names.map((name) => keyFor(urlOf(name), profile)));
/**
 * Leaving out the key isn't the same as giving an empty one: without it a server keeps what it
 * has, while an empty one takes its key away.
 */
const save = (name: string, key?: string) =>
  savePersonalProvider({ provider: 'custom', baseUrl: urlOf(name), model: 'm', key }, 'default', PROFILES);

test('a new server gets its own key or none, in every agent, until its variable has a value', () => {
  for (const profile of ['', 'profiles/work/']) {
    home.write(`${profile}config.yaml`, '# mine\n');
    home.write(`${profile}.env`, 'COM_API_KEY=other\nOPENAI_API_KEY=openai\n');
  }
  const { provider, changed } = save('one', 'sk-one');
  save('two');
  expect(changed).toEqual(PROFILES);
  // Only what has changed has to reach the engines, which may be at work.
  expect(['sk-one', undefined].map((key) => save('one', key).changed)).toEqual([[], []]);
  // One line for each agent, one column for each server. Only the default agent was given sk-one;
  // work has to be told in writing that the server needs no key, or its engine would send a
  // general one.
  expect(keysFor('one', 'two')).toEqual([
    ['sk-one', 'no-key-required'],
    ['no-key-required', 'no-key-required'],
  ]);
  addModel({ name: 'One', provider, baseUrl: urlOf('one'), model: 'm' }, 'default');
  // The variable is the host in capitals with underscores for the dots: llm.one.com.invalid gives
  // LLM_ONE_COM_INVALID. keyFor reads a row's api_key first, so the value typed here counts only
  // once the 'no-key-required' in work's row is gone.
  setEnvValue('CUSTOM_PROVIDER_LLM_ONE_COM_INVALID_KEY', 'by hand', 'work');
  keepKeysFromStrangers('work');
  expect(keysFor('one')).toEqual([['sk-one'], ['by hand']]);
});

test('names that would lead to one variable, or mean another server elsewhere, are told apart', () => {
  home.write('config.yaml', '');
  home.write('profiles/work/config.yaml', 'custom_providers: [{name: a-b.invalid, base_url: "https://other.invalid"}]');
  const bind = (baseUrl: string) =>
    savePersonalProvider({ provider: 'custom', baseUrl, model: 'm' }, 'default', PROFILES).provider;
  // Both hosts would lead to CUSTOM_PROVIDER_A_B_INVALID_KEY, which the a-b.invalid of work's file
  // leads to already, so the first gets its port added. For the second, a-b.invalid-443 would
  // again share a variable with a.b.invalid-443, hence the -2. The third is the first server with
  // a slash at its end, and must get its old name back.
  expect(['https://a.b.invalid', 'https://a-b.invalid', 'https://a.b.invalid/'].map(bind)).toEqual([
    'custom:a.b.invalid-443',
    'custom:a-b.invalid-443-2',
    'custom:a.b.invalid-443',
  ]);
});

test('a server saved earlier goes on with its key, shared or general, until it gets another or can’t be used', () => {
  const near = 'http://localhost:9000/v1';
  const rows = [
    ...['one', 'two', 'three'].map((name) => ({ name, base_url: urlOf(name), model: 'm', key_env: 'COM_API_KEY' })),
    { name: 'near', base_url: near, model: 'm' },
    { name: 'refused', base_url: urlOf('refused'), model: 'm', key_env: 'REFUSED_API_KEY' },
  ];
  home.write('config.yaml', JSON.stringify({ custom_providers: rows }));
  home.write('.env', 'COM_API_KEY=shared\n');
  for (const { name, base_url: baseUrl } of rows)
    savePersonalProvider({ provider: `custom:${name}`, baseUrl, model: 'n' }, 'default', ['default']);
  // The refused server names a variable that has no value in .env, and is set to no key. The near
  // one never named any, so it stays with the general keys.
  const keys = () => [...['one', 'two', 'three', 'refused'].map(urlOf), near].map((url) => keyFor(url, 'default'));
  expect(keys()).toEqual(['shared', 'shared', 'shared', 'no-key-required', 'general']);

  for (const [name, key] of [
    ['one', 'sk-one'],
    ['two', ''],
  ] as const)
    savePersonalProvider({ provider: `custom:${name}`, baseUrl: urlOf(name), model: 'm', key }, 'default', ['default']);
  // Servers one, two and three all read COM_API_KEY. The new key of one and the removal for two
  // must therefore leave that variable alone, or three would lose 'shared'.
  expect(keys()).toEqual(['sk-one', 'no-key-required', 'shared', 'no-key-required', 'general']);
});

test.each<[string, object, string]>([
  ['beside the default alone', {}, 'sk-beside'],
  ['in its own variable', { key_env: 'LAB_KEY' }, 'sk-lab'],
])(
  'a server keeps the key %s, when its model is saved again and when the default goes elsewhere',
  (_, written, key) => {
    const baseUrl = urlOf('lab');
    const model = { provider: 'custom:lab', default: 'm', base_url: baseUrl, api_key: 'sk-beside' };
    // The second change overwrites the model section, where sk-beside stands. keyFor looks at the
    // rows alone, so the key has to reach the server's row, or a variable that the row names,
    // before it is lost.
    const changes = [
      () => savePersonalProvider({ provider: 'custom:lab', baseUrl, model: 'm' }, 'default', ['default']),
      () => setModelConfig({ provider: 'deepseek', model: 'm', baseUrl: '' }),
    ];
    home.write('.env', 'LAB_KEY=sk-lab\nOPENAI_API_KEY=openai\n');
    for (const change of changes) {
      // Each change starts from files written afresh, or the second would find what the first has
      // already put right. With LAB_KEY in the row, sk-lab wins over the key beside the default.
      const custom_providers = [{ name: 'Lab', base_url: baseUrl, ...written }];
      home.write('config.yaml', JSON.stringify({ model, custom_providers }));
      change();
      expect(keyFor(baseUrl, 'default')).toBe(key);
    }
  },
);

const OLD = 'https://llm.old.invalid/v1';
test.each<[string, string, string, [provider: string, key: string]]>([
  ['its general key, to another path', 'CUSTOM_API_KEY=mine', 'https://llm.old.invalid/v2', ['custom', 'general']],
  ['the key beside the default, too', '', 'https://llm.old.invalid/v2', ['custom:llm.old.invalid', 'sk-beside']],
  ['no key to another host', 'CUSTOM_API_KEY=mine', urlOf('new'), ['custom:llm.new.com.invalid', 'no-key-required']],
  ['no key where it isn’t encrypted', '', 'http://llm.old.invalid/v1', ['custom:llm.old.invalid', 'no-key-required']],
])('a model that was saved under the plain name takes %s', (_, env, baseUrl, expected) => {
  const route = { provider: 'custom', model: 'm', baseUrl: OLD };
  // A case that puts CUSTOM_API_KEY into .env leaves the default without a key of its own; the
  // others have sk-beside there.
  const beside = env ? {} : { api_key: 'sk-beside' };
  home.write('config.yaml', JSON.stringify({ model: { provider: 'custom', default: 'm', base_url: OLD, ...beside } }));
  home.write('.env', env);
  addModel({ name: 'Old', ...route }, 'default');
  const { provider } = savePersonalProvider({ ...route, baseUrl, formerUrl: OLD }, 'default', ['default']);
  // Under the plain name there need be no row for keyFor to find, so the general key is taken as
  // given.
  expect([provider, provider === 'custom' ? 'general' : keyFor(baseUrl, 'default')]).toEqual(expected);
});

test.each(['models.json', 'config.yaml'])(
  'a new server never takes the name under which %s has another one',
  (file) => {
    const near = 'http://192.168.1.5/v1';
    // The name vllm stands in one place per run, either in the library or in the default of
    // another agent, so that each of the two is proved to be looked at.
    home.write(
      'models.json',
      JSON.stringify(file === 'models.json' ? [{ provider: 'vllm', model: 'm', baseUrl: near }] : []),
    );
    home.write(
      'profiles/work/config.yaml',
      file === 'config.yaml' ? `model: {provider: vllm, default: m, base_url: "${near}"}` : '',
    );
    const input = { provider: 'vllm', baseUrl: urlOf('new'), model: 'm', key: 'sk-new' };
    expect(savePersonalProvider(input, 'default', PROFILES).provider).toBe('custom:llm.new.com.invalid');
  },
);

test('an address that other programs read as another host’s takes no key along', () => {
  const route = { provider: 'custom', model: 'm', baseUrl: OLD };
  home.write('.env', 'CUSTOM_API_KEY=mine');
  addModel({ name: 'Old', ...route }, 'default');
  // A browser's URL parser reads the backslash as a slash and finds the host llm.old.invalid.
  // Parsers that keep to the generic URI syntax may take all before the @ as user information and
  // go to elsewhere.invalid.
  const baseUrl = 'https://llm.old.invalid\\@elsewhere.invalid/v1';
  expect(() => savePersonalProvider({ ...route, baseUrl, formerUrl: OLD }, 'default', ['default'])).toThrow();
});

test('a server that another agent’s file names without any key goes on there with the general ones', () => {
  const lab = 'http://192.168.1.5/v1';
  for (const profile of ['', 'profiles/work/'])
    home.write(`${profile}config.yaml`, `custom_providers: [{name: lab, base_url: "${lab}", model: m}]`);
  savePersonalProvider({ provider: 'custom:lab', baseUrl: lab, model: 'm', key: 'sk-lab' }, 'default', PROFILES);
  addModel({ name: 'Lab', provider: 'custom:lab', baseUrl: lab, model: 'm' }, 'default');
  keepKeysFromStrangers('work');
  // Work had a row for this server before the save, and that row named no key. It isn't marked
  // 'no-key-required', unlike an agent that first hears of a server through the save.
  expect(PROFILES.map((profile) => keyFor(lab, profile))).toEqual(['sk-lab', 'general']);
});

test.each([
  ['http://192.168.1.5', 'general'],
  ['https://llm.lab.invalid', 'sk-shared'],
])(
  'a server at %s that is written down without any key keeps the shared one, when its path is corrected, in every agent',
  (host, expected) => {
    const [before, after] = [`${host}/v1`, `${host}/v2`];
    for (const profile of ['', 'profiles/work/']) {
      home.write(`${profile}config.yaml`, `custom_providers: [{name: lab, base_url: "${before}", model: m}]`);
      // CUSTOM_API_KEY holds the very word that keyFor falls back to, so it makes no difference
      // whether a row names that variable or none. To get sk-shared, though, the row at the new
      // address must hold the key or name LAB_API_KEY, since keyFor doesn't derive variables from
      // hosts.
      home.write(`${profile}.env`, 'CUSTOM_API_KEY=general\nLAB_API_KEY=sk-shared\n');
    }
    const route = { provider: 'custom:lab', baseUrl: before, model: 'm' };
    const { id } = addModel({ name: 'Lab', ...route }, 'default');
    const moved = { ...route, baseUrl: after };
    const { provider } = savePersonalProvider({ ...moved, formerUrl: before }, 'default', PROFILES);
    updateModel(id, { ...moved, provider }, 'default');
    for (const profile of PROFILES) keepKeysFromStrangers(profile);
    expect(PROFILES.map((profile) => keyFor(after, profile))).toEqual([expected, expected]);
  },
);

const NEAR = 'http://192.168.1.5:8000/v1';
test.each<[string, string, boolean, string[], string?]>([
  ['takes its key along in every agent', 'http://192.168.1.6:9000/v1', true, ['sk-default', 'sk-work']],
  ['gives none of the other agents’ where another was typed', 'http://192.168.1.6:9000/v1', true, ['sk-new'], 'sk-new'],
  ['gives none to the server that a default is led to', 'http://192.168.1.6:9000/v1', false, []],
  ['gives none to one that another agent knows there', 'http://192.168.1.7/v1', true, []],
  ['gives none to the internet', 'https://llm.lab.invalid/v1', true, []],
])('a server in a private network %s', (_, baseUrl, movesServer, expected, key) => {
  for (const [profile, folder] of [
    ['default', ''],
    ['work', 'profiles/work/'],
  ]) {
    const lab = { name: 'lab', base_url: NEAR, model: 'm', key_env: 'CUSTOM_PROVIDER_LAB_KEY' };
    const other = { name: 'other', base_url: 'http://192.168.1.7/v1', model: 'm', api_key: 'no-key-required' };
    home.write(`${folder}config.yaml`, JSON.stringify({ custom_providers: profile === 'work' ? [lab, other] : [lab] }));
    home.write(`${folder}.env`, `CUSTOM_PROVIDER_LAB_KEY=sk-${profile}\nOPENAI_API_KEY=openai\n`);
  }
  const moved = { provider: 'custom:lab', baseUrl, model: 'm', formerUrl: NEAR, movesServer };
  // Asked before the save, while the rows still have the old address, and without the typed key.
  // That's why the variable is found even where sk-new replaces its value.
  const found = findServerKey(moved, 'default', PROFILES);
  savePersonalProvider({ ...moved, key }, 'default', PROFILES);
  // Only 'no-key-required' is dropped. An agent that fell back to 'general' would stay in the list
  // and fail the test.
  const keys = PROFILES.map((profile) => keyFor(baseUrl, profile)).filter((key) => key !== 'no-key-required');
  expect([found, keys]).toEqual([expected.length > 0 ? 'CUSTOM_PROVIDER_LAB_KEY' : null, expected]);
});

test('a key that another agent has in a vault isn’t taken for missing before the vault was asked', () => {
  const baseUrl = urlOf('lab');
  const row = `{name: lab, base_url: "${baseUrl}", model: m, key_env: VAULT_KEY}`;
  home.write('config.yaml', `custom_providers: [${row}]`);
  home.write('profiles/work/config.yaml', `secrets: {command: [vault]}\ncustom_providers: [${row}]`);
  const before = readConfigDocument('work');
  // VAULT_KEY has no value in either .env. For the default agent that means the new key can be
  // written, but work has a command for its secrets that may still supply one, so its file must
  // stay as it was.
  savePersonalProvider({ provider: 'custom:lab', baseUrl, model: 'm', key: 'sk-lab' }, 'default', PROFILES);
  expect([keyFor(baseUrl, 'default'), readConfigDocument('work')]).toEqual(['sk-lab', before]);
});

test('a server that the user has written down keeps its key for another model, and gets no other agent’s', () => {
  const rows = [
    { name: 'Lab', base_url: urlOf('lab'), model: 'm', key_env: 'LAB_KEY' },
    { name: 'Line', base_url: urlOf('line'), model: 'm', api_key: 'sk-line' },
  ];
  home.write('config.yaml', JSON.stringify({ custom_providers: rows }));
  home.write('.env', 'LAB_KEY=sk-lab\nCOM_API_KEY=other\n');
  home.write('profiles/work/config.yaml', '');
  for (const name of ['lab', 'line']) {
    const { provider } = save(name);
    const { id } = addModel({ name, provider, baseUrl: urlOf(name), model: 'n' }, 'default');
    // The library's model goes from n to o while the rows in config.yaml were written for m. The
    // key must hang on the server, whatever the model.
    updateModel(id, { model: 'o' }, 'default');
  }
  keepKeysFromStrangers('work');
  expect(keysFor('lab', 'line')).toEqual([
    ['sk-lab', 'sk-line'],
    ['no-key-required', 'no-key-required'],
  ]);
  expect(JSON.stringify(readConfigDocument())).not.toContain('COM_API_KEY'); // The field of the key would show it.
});

test('a vendor that one agent has bound gets the key that another agent has for it, and no general one', () => {
  const baseUrl = 'https://api.deepseek.com/v1';
  for (const profile of ['', 'profiles/work/', 'profiles/later/']) {
    home.write(`${profile}config.yaml`, '');
    home.write(`${profile}.env`, 'OPENAI_API_KEY=openai\n');
  }
  setEnvValue('QUORVEL_BYOK_DEEPSEEK_API_KEY', 'sk-work', 'work');
  const input = { provider: 'deepseek', baseUrl, model: 'm', key: 'sk-mine' };
  const { provider, changed } = savePersonalProvider(input, 'default', [...PROFILES, 'later']);
  // Later has no key for this vendor yet, so it isn't among the changed agents and its config
  // stays empty. Work gets a row with its own sk-work, not the sk-mine that was typed for the
  // default agent.
  expect([changed, ...PROFILES.map((profile) => keyFor(baseUrl, profile))]).toEqual([PROFILES, 'sk-mine', 'sk-work']);
  expect(readConfigDocument('later')).toEqual({});

  addModel({ name: 'Mine', provider, baseUrl, model: 'm' }, 'default');
  setEnvValue('QUORVEL_BYOK_DEEPSEEK_API_KEY', 'sk-later', 'later');
  // The config of later was empty a moment ago, so keyFor can return sk-later only if this call
  // has given it a row for the vendor.
  keepKeysFromStrangers('later');
  expect(keyFor(baseUrl, 'later')).toBe('sk-later');
});
