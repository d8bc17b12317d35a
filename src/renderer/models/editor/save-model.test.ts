/*
 * Runs saveModel, deleteModel and the form helpers against a stubbed API and checks which calls
 * reach it with which arguments. A test first sets up the stub through engine, then saves or
 * deletes, and last reads the recorded calls by name. The rows OWN and MANAGED stand for a server
 * with an address of its own and for a vendor reached through a relay. Whichever row is handed to
 * engine plays the profile's default.
 */
import { expect, test } from 'vitest';
import { PROVIDER_BASE_URLS } from '../../../shared/models/providers.ts';
import type { ListedModel } from '../../../shared/models/saved-model.ts';
import { stubApi } from '../../api.fixture.ts';
import { serverAddressIn } from '../../providers/index.ts';
import { deleteModel } from '../library/delete-model.ts';
import { formOf, type ModelForm, withAddress, withChosenProvider, wrongFields } from './form.ts';
import { saveModel } from './save-model.ts';

const RELAY = 'https://relay.example/v1';
/**
 * The id doubles as the name, and whatever is passed in more wins over the defaults, as it is
 * spread last.
 */
const row = (id: string, more: Partial<ListedModel> = {}): ListedModel => ({
  ...{ id, name: id, provider: 'custom:localhost', model: 'small', baseUrl: 'http://localhost:1/v1', createdAt: 0 },
  ...more,
});
const OWN = row('own');
const MANAGED = row('managed', { provider: 'zai', model: 'glm', baseUrl: RELAY, managedEndpoint: RELAY });

/**
 * The active row becomes the answer of getModelConfig, so isDefaultRow finds it. Entries in more
 * replace the answers above them. The returned function lists the arguments of the calls with that
 * name, in the order they were made.
 */
function engine(active: ListedModel, more: Parameters<typeof stubApi>[0] = {}) {
  const { asked } = stubApi({
    getModelConfig: () => ({ provider: active.provider, model: active.model, baseUrl: active.baseUrl }),
    getEnv: () => ({ QUORVEL_BYOK_GLM_API_KEY: 'mine' }),
    // An existing prefix isn't doubled: custom:localhost stays as it is, while zai becomes
    // custom:zai.
    bindPersonalProvider: ({ provider }: ListedModel) => `custom:${provider.replace('custom:', '')}`,
    validateChatReadiness: (_: string, { model }: ListedModel) => ({ ok: model !== 'keyless' }),
    checkInstall: () => ({ distribution: 'online' }),
    updateModel: () => true,
    addModel: (name: string) => ({ name }),
    setModelConfigDetailed: () => ({ ok: true }),
    setEnv: () => true,
    ...more,
  });
  return (name: string) => asked.mock.calls.filter((call) => call[0] === name).map(([, args]) => args);
}
const save = (edited: ListedModel | undefined, changes: Partial<ModelForm>) =>
  saveModel({ ...formOf(edited), ...changes }, edited, 'work', true);

// In the last case only the vision setting differs, which is enough to set the default again, and
// the address must then still be the relay.
test.each<[string, ListedModel, Partial<ModelForm>, unknown[]]>([
  ['a new name leaves it', OWN, { name: 'Renamed' }, []],
  ['another model moves it', OWN, { model: 'large' }, [['custom:localhost', 'large', OWN.baseUrl]]],
  ['a managed one stays at the relay', MANAGED, { vision: 'true' }, [['zai', 'glm', RELAY]]],
])('editing the default’s row: %s', async (_, edited, changes, moves) => {
  const calls = engine(edited);
  await save(edited, changes);
  // The first three arguments are provider, model and address; the profile and the API mode are
  // left out.
  expect(calls('setModelConfigDetailed').map((args) => args.slice(0, 3))).toEqual(moves);
});

// An unchanged number gives undefined, which leaves the window alone; 0 gives null, which clears
// it.
test.each([
  ['4096', undefined],
  ['0', null],
  ['8192', 8192],
])('a window of 4096 that reads "%s" is changed to %s', async (contextLength, change) => {
  const calls = engine(MANAGED);
  await save(row('own', { contextLength: 4096 }), { contextLength });
  expect(calls('updateModel')[0]?.[2]).toBe(change);
});

// The key is trimmed, so " sk " arrives as "sk". In the first save it is undefined, which toEqual
// treats like an absent property.
test('only a typed key is sent; without one the former address is named, for whoever knows its key', async () => {
  const calls = engine(MANAGED);
  const baseUrl = 'http://localhost:2/v1';
  await save(OWN, { baseUrl });
  await save(OWN, { baseUrl, key: ' sk ' });
  const bound = { provider: OWN.provider, baseUrl, model: OWN.model, formerUrl: OWN.baseUrl, movesServer: true };
  expect(calls('bindPersonalProvider')).toEqual([
    [bound, 'work'],
    [{ ...bound, key: 'sk' }, 'work'],
  ]);
});

test('a key that was typed for one provider goes to no other', () => {
  expect(withChosenProvider({ ...formOf(), key: 'sk' }, 'deepseek')).not.toHaveProperty('key');
  expect(withAddress({ ...formOf(), key: 'sk' }, 'http://localhost:2/v2')).toHaveProperty('key', 'sk');
});

// The stubbed environment holds a key for this vendor, so the save takes the binding path although
// no key was typed.
test('a vendor for which the user has a key of their own is bound at its address', async () => {
  const calls = engine(OWN);
  await save(undefined, { name: 'GLM', provider: 'zai', model: 'glm' });
  expect(calls('addModel')[0]?.slice(1, 4)).toEqual(['custom:zai', 'glm', PROVIDER_BASE_URLS.zai]);
});

// The provider stays plain kimi. Had it been bound, the stub would have answered custom:kimi.
test.each(['https://api.moonshot.cn', 'https://api.moonshot.cn/v1/chat/completions'])(
  'a typed address leads to its provider, which gets the key and is named with its address: %s',
  async (address) => {
    const calls = engine(OWN);
    const typed = withAddress(formOf(), serverAddressIn(address));
    await save(undefined, { ...typed, name: 'Kimi', model: 'k', key: 'sk' });
    expect(calls('setEnv')).toEqual([['KIMI_API_KEY', 'sk', 'work']]);
    expect(calls('addModel')[0]?.slice(1, 4)).toEqual(['kimi', 'k', 'https://api.moonshot.cn/v1']);
  },
);

// The row is the managed one of zai at the relay, so zai passes there but not at the address that
// suits zhipu.
test.each([
  ['zai', 'https://open.bigmodel.cn/api/paas/v4', ['baseUrl']],
  ['zhipu', 'https://open.bigmodel.cn/api/paas/v4', []],
  ['zhipu', 'https://open.bigmodel.cn/api/coding/paas/v4', ['baseUrl']],
  ['zai', RELAY, []],
])('whether %s may be saved at %s', (provider, baseUrl, wrong) => {
  expect(wrongFields({ ...formOf(MANAGED), provider, baseUrl }, MANAGED)).toEqual(wrong);
});

// The third variable is on the list only because the key is empty; a typed key would not be
// written there.
test('without a binding, an emptied key goes from every place where it may be kept', async () => {
  const calls = engine(MANAGED, { bindPersonalProvider: () => null });
  await save(row('Far', { provider: 'custom', baseUrl: 'https://api.moonshot.cn/v1' }), { key: '' });
  expect(calls('setEnv').map(([key]) => key)).toEqual(['KIMI_API_KEY', 'MOONSHOT_API_KEY', 'CUSTOM_PROVIDER_FAR_KEY']);
});

// The port counts as part of the host: another path on port 1 keeps the provider's name, while
// port 2 turns it into custom.
test.each([
  ['http://localhost:1/v2', OWN.provider],
  ['http://localhost:2/v1', 'custom'],
])('an engine elsewhere, which knows a server by its name alone, gets one at %s as %s', async (baseUrl, provider) => {
  const calls = engine(MANAGED, { bindPersonalProvider: () => null });
  await save(OWN, { baseUrl });
  expect(calls('updateModel')[0]?.[1]).toMatchObject({ provider, baseUrl });
});

const KEYLESS = row('keyless', { model: 'keyless' });
const TWIN = row('twin', { baseUrl: 'http://localhost:2/v1' });

// TWIN shares provider and model with the default and differs only in its address, so deleting it
// moves nothing. KEYLESS fails the readiness check and is passed over.
test.each([
  ['the default: the first that is ready follows', OWN, [OWN, KEYLESS, MANAGED], [['zai', 'glm', RELAY]]],
  ['the default, and none is ready', OWN, [OWN, KEYLESS], []],
  ['the same model elsewhere', TWIN, [MANAGED, OWN, TWIN], []],
])('deleting %s', async (_, deleted, rows, moves) => {
  const calls = engine(OWN);
  await deleteModel(deleted, rows, 'work');
  expect(calls('setModelConfigDetailed').map((args) => args.slice(0, 3))).toEqual(moves);
  expect(calls('removeModel')).toEqual([[deleted.id, 'work']]);
});

// The move comes before the removal, so a refused move must leave removeModel uncalled.
test('the default’s row stays when the default can’t be moved', async () => {
  const calls = engine(OWN, { setModelConfigDetailed: () => ({ ok: false }) });
  await expect(deleteModel(OWN, [OWN, MANAGED], 'work')).rejects.toThrow();
  expect(calls('removeModel')).toEqual([]);
});

// The untouched form stands for a server of one's own; choosing deepseek lifts the need for an
// address.
test('a new model on a server of one’s own needs its address', () => {
  const form = { ...formOf(), name: 'Mine', model: 'small' };
  expect([wrongFields(form), wrongFields({ ...form, provider: 'deepseek' })]).toEqual([['baseUrl'], []]);
});
