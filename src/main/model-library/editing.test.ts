/*
 * Runs the library's public functions against files in a test home and judges them by what then
 * stands in config.yaml, .env and models.json. Most cases write a configuration first, call one or
 * two functions and read the files back, so the order of the writes matters. A row's context
 * window lives in two files at once, which is why the cases about it look at both the library and
 * the configuration. The last case covers rows that come from a box's records and can't be edited.
 */
import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { describe, expect, test, vi } from 'vitest';
import { readConfigDocument, readEnv } from '../engine-files/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import {
  addModel,
  bindLegacyContextWindowAccount,
  ensureCatalogModels,
  getLegacyContextWindowAccount,
  isBoxModelRoute,
  listModels,
  nameServersAtFirstStart,
  readableBoxModels,
  removeModel,
  updateModel,
} from './index.ts';

const home = useTestHome();
const AT = 'https://llm.acme.example/v1';
const route = { name: 'M', provider: 'custom', model: 'm', baseUrl: AT };
/**
 * One row of a YAML list, indented to stand right below `custom_providers:`. Rows from this helper
 * differ in their name alone, so address, model and API mode can't tell them apart.
 */
const account = (name: string) => `  - {name: ${name}, base_url: "${AT}", model: m, api_mode: chat_completions}\n`;

// One provider of three is adopted: `odd` has an API mode that nobody knows and `nowhere` has no
// address. The exact comparison of .env also shows that the key of `odd` isn't taken over.
test("the first listing adopts the profile's providers, and their keys whole", () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  home.write('.env', 'ACME_API_KEY=mine\n');
  home.write(
    'config.yaml',
    `custom_providers:
  - {name: my llm, model: a, base_url: "${AT}", api_key: "ab#cd"} # model: not-this
  - {name: odd, model: b, base_url: "${AT}", api_key: k, api_mode: telepathy}
  - {name: nowhere, model: c}
`,
  );
  expect(listModels()).toMatchObject([{ name: 'my llm', provider: 'custom:my-llm', model: 'a', baseUrl: AT }]);
  expect(readEnv()).toEqual({ ACME_API_KEY: 'mine', CUSTOM_PROVIDER_MY_LLM_KEY: 'ab#cd' });
});

// The columns are the label, what the provider row says about its key, what stands beside the
// default, and the provider that the default must end up with.
test.each<[string, object, object, string]>([
  ['a written key', { api_key: 'k' }, {}, 'custom:mine'],
  ['a key in .env', { key_env: 'MINE' }, {}, 'custom:mine'],
  ['no key', { key_env: 'NONE' }, {}, 'custom'],
  ['a key, but the default has its own', { api_key: 'k' }, { api_key: 'own' }, 'custom'],
])('at the first start a plain default is named after its server, if that has %s', (_, key, beside, provider) => {
  // The slash at the end differs from the provider row's address on purpose: both still count as
  // the same server. The slash and the context length must come through the renaming unchanged.
  const model = { provider: 'custom', default: 'm', base_url: `${AT}/`, context_length: 5000, ...beside };
  const config = { model, auxiliary: { curator: { provider: 'custom', model: 's', base_url: AT } } };
  // The empty prefix is the default profile's own directory. JSON will do for config.yaml, since
  // YAML reads it too.
  for (const profile of ['', 'profiles/work/']) {
    home.write(
      `${profile}config.yaml`,
      JSON.stringify({ ...config, custom_providers: [{ name: 'Mine', base_url: AT, ...key }] }),
    );
    home.write(`${profile}.env`, 'MINE=k\n');
  }
  const profiles = ['default', 'work'];
  nameServersAtFirstStart(profiles);
  for (const profile of profiles) expect(readConfigDocument(profile)).toMatchObject({ model: { ...model, provider } });
  // Naming a default copies no key: .env still holds just MINE, also in the case where the key is
  // written in config.yaml.
  expect(Object.keys(readEnv())).toEqual(['MINE']);
});

test('a server whose key stands beside the default alone is listed with it', () => {
  const model = { provider: 'custom:mine', default: 'm', base_url: AT, api_key: 'sk' };
  home.write('config.yaml', JSON.stringify({ model, custom_providers: [{ name: 'Mine', base_url: AT, model: 'm' }] }));
  nameServersAtFirstStart(['default']);
  expect(listModels()).toMatchObject([{ name: 'Mine', provider: 'custom:mine' }]);
});

test.each(['sk', 'no-key-required'])('a server keeps what stands beside a plain default for a key: %s', (key) => {
  const model = { provider: 'custom', default: 'm', base_url: AT };
  home.write('config.yaml', JSON.stringify({ model: { ...model, api_key: key } }));
  nameServersAtFirstStart(['default']);
  const provider = 'custom:llm.acme.example';
  // An exact comparison, because the key must have left the `model` section and stand in the
  // provider row instead.
  expect(readConfigDocument()).toEqual({
    model: { ...model, provider },
    custom_providers: [{ name: 'llm.acme.example', base_url: AT, model: 'm', api_key: key }],
  });
  expect(listModels()).toMatchObject([{ provider, model: 'm', baseUrl: AT }]);
});

// Seeding here would overwrite a file that the user may still be able to repair, so its text has
// to stay as it was.
test('a damaged library lists as empty, and is not seeded', () => {
  home.write('models.json', '[{');
  expect(listModels()).toEqual([]);
  expect(home.read('models.json')).toBe('[{');
});

test('a route is saved once; an empty API mode is another route', () => {
  const { id } = addModel({ ...route, supportsVision: true }, 'default');
  // The same route again gives back the first row with its id and name. The null takes the vision
  // flag away, which is why the listing below has none.
  expect(addModel({ ...route, name: 'other', supportsVision: null }, 'default')).toMatchObject({ id, name: 'M' });
  addModel({ ...route, apiMode: '' }, 'default');
  expect(listModels().map((row) => [row.apiMode, row.supportsVision])).toEqual([
    [undefined, undefined],
    ['', undefined],
  ]);
  // The second removal finds no row of that id any more and answers false.
  expect([removeModel(id, 'default'), removeModel(id, 'default')]).toEqual([true, false]);
});

test("the catalogue changes a row's texts, never its name; another address makes it the user's own", () => {
  ensureCatalogModels([{ ...route, badge: 'new', managedEndpoint: AT }]);
  // The second entry has no badge, so the old one goes; its description is trimmed; the name `M`
  // and the managed endpoint stay although this entry says otherwise or nothing.
  ensureCatalogModels([{ ...route, name: 'renamed', description: ' good ' }]);
  const { id = '', createdAt: _, ...row } = listModels()[0] ?? {};
  expect(row).toEqual({ ...route, description: 'good', managedEndpoint: AT });
  // A new address counts as another route, and updateModel then drops the managed endpoint.
  updateModel(id, { baseUrl: 'https://other.example' }, 'default');
  expect(listModels()[0]?.managedEndpoint).toBeUndefined();
});

describe('context windows', () => {
  // Starts from an empty library and one provider row for each name.
  const config = (...names: string[]) => {
    home.write('models.json', '[]');
    home.write('config.yaml', `custom_providers:\n${names.map(account).join('')}`);
  };

  test('follow their row in and out of the configuration', () => {
    config('one');
    const { id } = addModel({ ...route, contextLength: 4096 }, 'default');
    // The pattern leaves open how the YAML is quoted between the name and the number.
    expect(home.read('config.yaml')).toMatch(/context_length\W+4096/);
    updateModel(id, { contextLength: 8192 }, 'default');
    expect(home.read('config.yaml')).toMatch(/context_length\W+8192/);
    removeModel(id, 'default');
    expect(home.read('config.yaml')).not.toContain('context_length');
  });

  test("are taken back when the library can't be written", () => {
    config('one');
    const before = home.read('config.yaml');
    // A directory in the file's place makes the write of the library fail. The context window must
    // then be gone from config.yaml again, down to the last character.
    rmSync(home.path('models.json'));
    mkdirSync(home.path('models.json'));
    expect(() => addModel({ ...route, contextLength: 4096 }, 'default')).toThrow();
    expect(home.read('config.yaml')).toBe(before);
  });

  test('go to the account that the user chose, unless the files changed since the offer', () => {
    // Two accounts fit the route equally well, so the length can't be assigned without asking the
    // user.
    config('one', 'two');
    const { id } = addModel({ ...route, apiMode: 'chat_completions', contextLength: 4096 }, 'default');
    // Fails the test at once when there is no offer, so the callers needn't check for undefined.
    const offer = () => getLegacyContextWindowAccount({ id }, 'default') ?? expect.unreachable();
    const early = offer();
    expect(early.choices.map(({ provider }) => provider)).toEqual(['custom:one', 'custom:two']);
    // One comment line changes no setting, yet it is enough to make the earlier offer stale. A
    // fresh offer is accepted below.
    home.write('config.yaml', `# by hand\n${home.read('config.yaml')}`);
    expect(bindLegacyContextWindowAccount(early, 'custom:two', 'default')).toBe(false);

    expect(bindLegacyContextWindowAccount(offer(), 'custom:two', 'default')).toBe(true);
    // `two` is the last row, so whatever follows its name belongs to it and not to `one`.
    expect(home.read('config.yaml')).toMatch(/name: two[\s\S]*desktop_route_context_length\W+4096/);
    // The saved row keeps its plain `custom` provider; the chosen account is told beside it.
    expect(listModels()).toMatchObject([{ provider: 'custom', linkedContextAccount: { provider: 'custom:two' } }]);
    expect(offer()).toMatchObject({ choices: [], menuProviders: ['custom:two'] });
  });
});

test("a box's models are read-only, and left out when its records don't agree", () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const models = [{ key: 'box', boxSerialNumber: 'S', groupKey: null }];
  home.write(
    'intranet-managed.json',
    JSON.stringify({ schemaVersion: 1, activeBoxSerial: 'S', models, mcpServers: [] }),
  );
  home.write('config.yaml', `custom_providers:\n${account('box')}`);
  // The id is made of the profile, the box's serial number and the model's key.
  const id = 'intranet:["default","S","box"]';
  expect(readableBoxModels()).toMatchObject([{ id, provider: 'box', model: 'm', boxReadOnly: true }]);
  // The `custom:` prefix and the slash at the end don't keep a route from being recognised.
  expect(isBoxModelRoute({ provider: 'custom:box', model: 'm', baseUrl: `${AT}/` })).toBe(true);
  expect(() => removeModel(id, 'default')).toThrow('一体机受管模型为只读');
  // The refusal comes before any write, so not even an empty library has been created.
  expect(existsSync(home.path('models.json'))).toBe(false);

  // Two accounts of the same name leave it open which one is the box's, so none is listed.
  home.write('config.yaml', `custom_providers:\n${account('box')}${account('box')}`);
  expect(readableBoxModels()).toEqual([]);
});
