/*
 * Drives the whole providers page through its visible controls, against a stubbed `ostrelAPI`.
 * Each test calls `open` with the answers it needs, acts through `press` and `enter`, and then
 * checks either the text on screen or the arguments that reached the API. Since most effects come
 * after a promise, the expectations mostly wait; where one doesn't, the missing wait is part of
 * what is tested.
 */
import { act, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { stubApi } from '../api.fixture.ts';
import { setLocale } from '../i18n/index.ts';
import { SettingsModalProvider } from '../settings/index.ts';
import { Toasts } from '../ui/index.ts';
import { Providers } from './index.ts';

const ROW = { id: 'a', name: 'Mine', provider: 'custom', model: 'small', baseUrl: 'http://localhost:1/v1' };
/**
 * Both boxes made with this share one serial number, so `groupRows` puts them into one group.
 * `siteName` may be left out to see where the group then takes its name from.
 */
const box = (id: string, siteName?: string) => ({
  ...{ ...ROW, id, name: id, boxReadOnly: true },
  boxSource: { serialNumber: 'QB-1', groupKey: null, siteName },
});

beforeEach(() => setLocale('en'));

/**
 * Renders the page for the profile `work` and goes to a tab. `answers` is spread last, so a test
 * replaces single defaults and keeps the rest.
 */
async function open(tab: string, answers: Parameters<typeof stubApi>[0] = {}) {
  const stub = stubApi({
    getEnv: () => ({}),
    // Names another model than `ROW` does, so `ROW` isn't the default unless a test says so.
    getModelConfig: () => ({ provider: 'custom', model: 'other', baseUrl: ROW.baseUrl }),
    listModels: () => [ROW],
    getCredentialPool: () => ({}),
    ...answers,
  });
  const view = render(
    <SettingsModalProvider>
      <Providers profile="work" visible local />
    </SettingsModalProvider>,
  );
  fireEvent.mouseDown(await screen.findByRole('tab', { name: tab }));
  // Gives the argument lists of one API method, as in `[['curator', {…}, 'work']]`. It is a
  // snapshot, so it has to be called anew inside `waitFor`.
  const calls = (name: string) => stub.asked.mock.calls.filter((call) => call[0] === name).map(([, args]) => args);
  return { ...stub, ...view, calls };
}
/**
 * Waits for the button, and fails if two have the same name. Tests with several such buttons pick
 * theirs by hand.
 */
const press = async (name: string) => fireEvent.click(await screen.findByRole('button', { name }));
/**
 * Sets the whole value in one event and doesn't move the focus; a test that depends on focus must
 * set it itself.
 */
const enter = (control: HTMLElement, value: string) => fireEvent.change(control, { target: { value } });

test('the last keystrokes reach their own profile when the page goes', async () => {
  const { calls, unmount } = await open('Providers');
  await press('Your own keys and subscriptions');
  enter(screen.getByPlaceholderText('DeepSeek API key'), 'sk-1');
  // Nothing waits between typing and this, nor before the expectation, so the write has to be sent
  // by the unmount at the latest.
  unmount();
  expect(calls('setEnv')).toEqual([['QUORVEL_BYOK_DEEPSEEK_API_KEY', 'sk-1', 'work']]);
});

test('beside an own key stands that the account pays, and the way to have the key pay', async () => {
  const baseUrl = 'https://relay.example/v1';
  const { calls } = await open('Providers', {
    getEnv: () => ({ QUORVEL_BYOK_DEEPSEEK_API_KEY: 'sk-1', QUORVEL_BYOK_GLM_API_KEY: '' }),
    getModelConfig: () => ({ provider: 'deepseek', model: 'chat', baseUrl, managedDefaultProof: 'proof' }),
  });
  await press('Your own keys and subscriptions');
  await screen.findByText(/^Your account pays for the default model \(chat\)/);
  // As `press` refuses two matches, this also shows that just one vendor offers the switch.
  await press('Use this key');
  await press('Done');
  // The address is the vendor's own, not the relay's from the default route above: the key is to
  // pay at the vendor.
  const binding = { provider: 'deepseek', model: 'chat', baseUrl: 'https://api.deepseek.com/v1' };
  await waitFor(() => expect(calls('bindPersonalProvider')).toMatchObject([[binding, 'work']]));
});

test('short pooled keys are masked whole, and removing one keeps what the engine has added since', async () => {
  const pool = { zai: [{ id: '1', access_token: 'short-secret-0123456789' }] };
  // Each answer is a copy, so the push further down changes what the engine has but not what the
  // page has read.
  const { calls, container } = await open('Providers', { getCredentialPool: () => structuredClone(pool) });
  await press('Your own keys and subscriptions');
  await screen.findByText('Key 1');
  expect(container.textContent).not.toMatch(/short|6789/);
  // The page knows key 1 only, the engine now has 1 and 2. Writing back the page's list without
  // key 1 would give an empty list and lose key 2; expected is a list with key 2 alone.
  pool.zai.push({ id: '2', access_token: 'later' });
  await press('Remove');
  await waitFor(() => expect(calls('setCredentialPool')).toEqual([['zai', [pool.zai[1]], 'work']]));
});

// The first sign-in never settles, so it still runs when it is closed and must be cancelled once.
// The second has its answer already, so there is nothing to cancel.
test.each([
  ['cancels one that runs', () => new Promise(() => {}), 'Cancel', 1],
  ['leaves one that has failed', () => ({ success: false, error: '' }), 'Close', 0],
])('closing the sign-in %s', async (_, oauthLogin, way, cancellations) => {
  const { calls, tell, unmount } = await open('Providers', { oauthLogin });
  await press('Your own keys and subscriptions');
  await press('Sign in — Qwen (OAuth)');
  act(() => tell('onOAuthLoginProgress', 'Enter this code'));
  await screen.findByText('Enter this code');
  // The failure has to be on screen before the dialog is closed, or the sign-in might still count
  // as running.
  if (!cancellations) await screen.findByText('Sign-in failed.');
  fireEvent.click(screen.getByText(way));
  // Closing and unmounting are both occasions to cancel. Doing both shows that the count stays at
  // 1 for the running sign-in and at 0 for the failed one.
  unmount();
  expect([calls('oauthLogin'), calls('cancelOAuthLogin').length]).toEqual([[['qwen-oauth', 'work']], cancellations]);
});

test('a box’s rows stand under its name and can’t be changed', async () => {
  // The first box row has no site name and `ROW` stands between the two. The group must still
  // gather both and take `Lab` from the second.
  await open('Models', { listModels: () => [box('one'), ROW, box('two', 'Lab')] });
  const group = within(await screen.findByRole('list', { name: 'Appliance · Lab' }));
  expect(group.getAllByRole('listitem')).toHaveLength(2);
  expect(group.getAllByRole('button').filter((button) => !button.matches(':disabled'))).toEqual([]);
  screen.getByRole('heading', { name: 'Other models' });
  group.getByText(/^Lab · /);
});

// With `catalogAvailable` true the name is the catalog's, so the update carries no fields of the
// row; without it the name is the user's and is sent.
test.each([
  ['without a key of the user’s', true, {}],
  ['with one', undefined, expect.objectContaining({ name: 'Mine' })],
])('a managed model offers only what the catalog leaves as it is, %s', async (_, catalogAvailable, fields) => {
  const managed = { ...ROW, provider: 'deepseek', baseUrl: '', managedEndpoint: 'https://relay.example/v1' };
  const { calls } = await open('Models', {
    // `managedCatalogCurrent` without an `apiMode` holds in both cases, which is why neither
    // offers deletion or the choice about images. Only `catalogAvailable` differs.
    listModels: () => [{ ...managed, managedCatalogCurrent: true, catalogAvailable }],
    updateModel: () => true,
  });
  // The queries for missing controls don't wait. Without this line they would pass on a list that
  // hasn't been drawn yet.
  await screen.findByRole('button', { name: 'Mine' });
  expect(screen.queryByRole('button', { name: 'Delete model' })).toBeNull();
  await press('Mine');
  expect(screen.getByLabelText<HTMLInputElement>('Display name').disabled).toBe(catalogAvailable === true);
  expect(screen.queryByLabelText('Can read images (optional)')).toBeNull();
  enter(screen.getByLabelText('Context window (tokens) (optional)'), '4096');
  await press('Update');
  // The context window was typed as text and must arrive as the number 4096.
  await waitFor(() => expect(calls('updateModel')).toEqual([['a', fields, 4096, 'work']]));
});

test('whoever deletes the default model is told which one takes its place', async () => {
  const paid = { ...ROW, id: 'b', name: 'Paid', provider: 'openai', model: 'large', baseUrl: '' };
  await open('Models', {
    getModelConfig: () => ROW,
    listModels: () => [ROW, paid],
    validateChatReadiness: () => ({ ok: true }),
    setModelConfigDetailed: () => ({ ok: true }),
  });
  // The page only raises toasts; this second render gives them a place in the document where the
  // test can find them.
  render(<Toasts closeLabel="Close" />);
  fireEvent.click((await screen.findAllByRole('button', { name: 'Delete model' }))[0] as HTMLElement);
  // The confirmation's button has the same name as those in the list, so it is looked up inside
  // the alert dialog.
  fireEvent.click(within(await screen.findByRole('alertdialog')).getByRole('button', { name: 'Delete model' }));
  await screen.findByText('large is now the default model for new chats.');
});

test('neither a reload nor the stored key that comes late disturbs whoever types', async () => {
  // Holds back the stored keys until the test has typed, so that they arrive at the worst moment.
  const env = Promise.withResolvers<object>();
  const { tell } = await open('Models', { getEnv: () => env.promise });
  await press('Mine');
  const key = screen.getByLabelText('API key (optional)') as HTMLInputElement;
  key.focus();
  enter(key, 'typed');
  // The reload and the late key come together, while the field has both the focus and unsaved
  // text.
  await act(async () => {
    tell('onModelLibraryChanged');
    env.resolve({ CUSTOM_PROVIDER_MINE_KEY: 'stored' });
  });
  // Comparing the focused element as well catches a field that was mounted anew with the right
  // text, since that would have lost the focus.
  expect([key.value, document.activeElement]).toEqual(['typed', key]);
});

test('a refused account link is offered again with a new token, and counts once the library confirms it', async () => {
  const choice = { provider: 'custom:team', label: 'Team', apiMode: '' };
  const rows = [{ ...ROW, contextLength: 4096 }];
  let offers = 0;
  await open('Models', {
    // Cloned, so that the page learns of the link only by reading the list again, not through a
    // shared object.
    listModels: () => structuredClone(rows),
    // Each offer has a new token: `token-1`, then `token-2`.
    getModelContextAccount: () => ({ choices: [choice], menuProviders: [], token: `token-${++offers}` }),
    // Refuses `token-1`. For `token-2` it writes the link into the row, where the next reading of
    // the list finds it, and answers true.
    bindModelContextAccount: (token: string) =>
      token === 'token-2' && Boolean(Object.assign(rows[0] ?? {}, { linkedContextAccount: choice })),
  });
  await press('Mine');
  // The first round is refused, the second succeeds. If the page sent `token-1` again, the second
  // would be refused too.
  for (const outcome of [/Could not save the account link/, /Link saved.*Team/]) {
    enter(await screen.findByLabelText('Account for this context window'), choice.provider);
    await press('Save link');
    await screen.findByText(outcome);
  }
});

test('the registry is asked again after its failure, and an unknown provider’s server gets no key', async () => {
  // Malformed on purpose: the name is no text, so the id stands in; the label is no text, so the
  // model's name does; the address has spaces around it, which are cut; and the null entry is
  // dropped.
  const providers = [
    { id: 'acme', name: {}, apiBase: ' https://acme.example/v1 ', models: [{ name: 'one', label: { en: 'One' } }] },
    null,
  ];
  const fetchModelRegistry = vi.fn().mockRejectedValueOnce(new Error('not-available')).mockResolvedValue({ providers });
  const { calls } = await open('Models', { fetchModelRegistry });
  await press('Browse registry');
  await press('Retry');
  await press('Add');
  await waitFor(() =>
    expect(calls('addRegistryModel')[0]?.[0]).toEqual({
      name: 'one',
      model: 'one',
      baseUrl: 'https://acme.example/v1',
    }),
  );
  // `addModel` is the path for servers that may get a key. An unknown server must go through
  // `addRegistryModel` alone.
  expect(calls('addModel')).toEqual([]);
  // The opening asks without force, the retry with it.
  expect(fetchModelRegistry.mock.calls).toEqual([[false], [true]]);
});

// The placeholder stands in the model's name at an unknown provider, in the name at a known
// vendor, and in the address. The last is checked as it was written, because `URL.parse` would
// turn the braces into `%7B` and `%7D`.
test.each([
  [{ id: 'acme', apiBase: 'https://acme.example/v1', models: [{ name: `\${OPENAI_API_KEY}` }] }],
  [{ id: 'openai', models: [{ name: `gpt-\${env:OPENAI_API_KEY}` }] }],
  [{ id: 'acme', apiBase: `https://acme.example/\${OPENAI_API_KEY}`, models: [{ name: 'one' }] }],
])('a registry’s entry that names a key is not saved: %j', async (provider) => {
  const { calls } = await open('Models', { fetchModelRegistry: () => ({ providers: [provider] }) });
  render(<Toasts closeLabel="Close" />);
  await press('Browse registry');
  await press('Add');
  await screen.findByText(/asks for keys that aren’t meant for it/);
  // The refusal comes before either way of saving is called.
  expect([calls('addRegistryModel'), calls('addModel')]).toEqual([[], []]);
});

// `false` stands for an answer of false, the others for an error that is thrown. A bare code such
// as `yaml-unreadable` gets the general text, while a sentence is shown as it is.
test.each([
  ['false', 'Could not save the configuration'],
  ['yaml-unreadable', 'Could not save the configuration'],
  ['The file is read-only. (config.yaml)', 'The file is read-only. (config.yaml)'],
])('what was not written keeps its dialog, which says why where that has words: %s', async (said, shown) => {
  const refuse = () => {
    // Electron puts this prefix before the message of an error from the main process, so the page
    // has to find the reason behind it.
    if (said !== 'false') throw new Error(`Error invoking remote method 'x': ${said}`);
    return false;
  };
  const getAuxiliaryConfig = () => [{ task: 'curator', provider: 'auto', model: '', baseUrl: '' }];
  await open('Auxiliary tasks', { getAuxiliaryConfig, setAuxiliaryTask: refuse, updateModel: refuse });
  await press('Curator');
  await press('Save');
  // Looking inside the dialog proves that it stayed open, besides what it says.
  await within(screen.getByRole('dialog')).findByText(shown);
  await press('Cancel');
  fireEvent.mouseDown(await screen.findByRole('tab', { name: 'Models' }));
  await press(ROW.name);
  await press('Update');
  await within(screen.getByRole('dialog')).findByText(shown);
});

test('a side task at a server of one’s own needs its address and a model; a vendor’s usual one may do', async () => {
  const { calls } = await open('Auxiliary tasks', {
    getAuxiliaryConfig: () => [{ task: 'curator', provider: 'custom', model: '', baseUrl: '' }],
    setAuxiliaryTask: () => true,
  });
  await press('Curator');
  await press('Save');
  await screen.findByText(/^Enter the server’s address/);
  // Doesn't wait: both complaints must appear at the same time, not one after the other.
  screen.getByText(/^Enter a model/);
  enter(screen.getByLabelText('Provider'), 'deepseek');
  await press('Save');
  // Exactly one call means that the first attempt, with address and model missing, sent nothing.
  await waitFor(() => expect(calls('setAuxiliaryTask')).toHaveLength(1));
  expect(calls('setAuxiliaryTask')[0]?.[1]).toMatchObject({ provider: 'deepseek', model: '' });
});

test('a side task at a vendor for which the user has a key gets the provider that reads it', async () => {
  const { calls } = await open('Auxiliary tasks', {
    getEnv: () => ({ QUORVEL_BYOK_GLM_API_KEY: 'mine' }),
    getAuxiliaryConfig: () => [{ task: 'curator', provider: 'zai', model: 'glm', baseUrl: '' }],
    // The answer is the provider's name under which the key is read, and the task must be saved
    // with this instead of `zai`.
    bindPersonalProvider: () => 'custom:zai',
    setAuxiliaryTask: () => true,
  });
  await press('Curator');
  await press('Save');
  await waitFor(() =>
    expect(calls('setAuxiliaryTask')[0]?.[1]).toMatchObject({ provider: 'custom:zai', model: 'glm' }),
  );
});

test('a side task at a server of one’s own gets the provider under which that has its key', async () => {
  const old = { provider: 'custom:old', baseUrl: 'http://localhost:3/v1' };
  const { calls } = await open('Auxiliary tasks', {
    getAuxiliaryConfig: () => [{ task: 'curator', model: 'm', ...old }],
    bindPersonalProvider: () => 'custom:mac-mini.local',
    setAuxiliaryTask: () => true,
  });
  await press('Curator');
  const route = { baseUrl: 'http://mac-mini.local/v1', model: 'small' };
  enter(screen.getByLabelText('Base URL'), route.baseUrl);
  enter(screen.getByLabelText('Model'), route.model);
  await press('Save');
  await waitFor(() =>
    expect(calls('setAuxiliaryTask')).toEqual([['curator', { ...route, provider: 'custom:mac-mini.local' }, 'work']]),
  );
  // The binding gets the new address and model, yet still the old provider and, as `formerUrl`,
  // the old address. Only its answer goes into the task.
  expect(calls('bindPersonalProvider')).toEqual([
    [{ ...route, provider: old.provider, formerUrl: old.baseUrl }, 'work'],
  ]);
});

test('the key’s field shows what the server at the typed address gets, and is empty when that is no key', async () => {
  const keys: Record<string, string> = { 'http://a.invalid': 'A_KEY', 'http://b.invalid': 'B_KEY' };
  const { calls } = await open('Models', {
    listModels: () => [{ ...ROW, provider: 'custom:a', baseUrl: 'http://a.invalid' }],
    getEnv: () => ({ A_KEY: 'sk-a', B_KEY: 'sk-b' }),
    // Answers the name of the variable, not the key. The field's text comes from `getEnv`: address
    // a gives `A_KEY` and so `sk-a`, address c gives null and so an empty field.
    findServerKey: ({ baseUrl }: { baseUrl: string }) => keys[baseUrl] ?? null,
  });
  await press(ROW.name);
  const field = screen.getByLabelText(/^API key/);
  await waitFor(() => expect(field).toHaveProperty('value', 'sk-a'));
  // A server with another key comes first, then one with none, so the empty field shows that the
  // key before it was cleared.
  for (const [address, key] of [
    ['http://b.invalid', 'sk-b'],
    ['http://c.invalid', ''],
  ] as const) {
    enter(screen.getByLabelText(/^Base URL/), address);
    await waitFor(() => expect(field).toHaveProperty('value', key));
  }
  // Still the address and provider with which the row was saved, although b was typed in between.
  const from = { provider: 'custom:a', formerUrl: 'http://a.invalid', movesServer: true };
  expect(calls('findServerKey').at(-1)).toEqual([{ ...from, baseUrl: 'http://c.invalid' }, 'work']);
});

test.each([
  ['New', 'New added to your models'],
  [ROW.name, `You have this model already: ${ROW.name}`],
])('whoever adds a model reads under which name it is listed: %s', async (name, news) => {
  render(<Toasts closeLabel="Close" />);
  // The typed name is `New` in both cases; the API's answer says under which name the model is
  // listed. Where that is `Mine`, the user had the model already.
  await open('Models', { addModel: () => ({ ...ROW, name }), checkInstall: () => ({ distribution: 'online' }) });
  await press('Add model');
  for (const [label, value] of [
    [/^Display name/, 'New'],
    [/^Base URL/, ROW.baseUrl],
    [/^Model ID/, ROW.model],
  ] as const)
    enter(screen.getByLabelText(label), value);
  fireEvent.click(within(screen.getByRole('dialog')).getByRole('button', { name: 'Add model' }));
  await screen.findByText(news);
});

test('a key that was typed before its address lists models once the address is done, and never half-way', async () => {
  const { calls } = await open('Models', { discoverProviderModels: () => ({ models: [], status: 'no-key' }) });
  await press('Add model');
  enter(screen.getByLabelText(/^API key/), 'sk-a');
  // Leaves out the first argument and keeps address and key, the pair that matters here.
  const asked = () => calls('discoverProviderModels').map(([, baseUrl, key]) => [baseUrl, key]);
  enter(screen.getByLabelText(/^Base URL/), 'http://a.invalid');
  // While the address may be unfinished, the models are asked for without the key.
  await waitFor(() => expect(asked().at(-1)).toEqual(['http://a.invalid', undefined]));
  // Moving on to the next field marks the address as done, and only then may the key go to it.
  fireEvent.focus(screen.getByLabelText(/^Model ID/));
  await waitFor(() => expect(asked().at(-1)).toEqual(['http://a.invalid', 'sk-a']));
});

test('a long registry comes in portions', async () => {
  const models = Array.from({ length: 60 }, (_, n) => ({ name: `m${n}` }));
  // Both providers list the same names, `m0` to `m59`. The rows stay distinct, as their React keys
  // count only within a section.
  await open('Models', { fetchModelRegistry: () => ({ providers: ['a', 'b'].map((id) => ({ id, models })) }) });
  await press('Browse registry');
  expect(await screen.findAllByText('Add')).toHaveLength(100);
  fireEvent.click(screen.getByText('Show more'));
  // The first portion held all 60 of one provider and 40 of the other. The second brings the
  // remaining 20, and with nothing left the button goes.
  expect([screen.getAllByText('Add').length, screen.queryByText('Show more')]).toEqual([120, null]);
});
