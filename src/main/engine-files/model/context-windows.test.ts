/*
 * Checks that a saved model's context length reaches the YAML settings of the account or `model`
 * block serving its route, and that nothing written by someone else is touched. The reconcile
 * functions take the configuration as text and return the edited text, so a test plays a sequence
 * of changes by feeding one result into the next call. The box test also needs a file in the
 * temporary home. The last test covers which accounts are offered as holders of a window.
 */
import { expect, test } from 'vitest';
import type { SavedModel } from '../../../shared/models/saved-model.ts';
import { useTestHome } from '../../profile-paths/home.fixture.ts';
import { parseYaml, valueAt } from '../../shared-files/index.ts';
import { inspectContextAccounts } from './context-accounts.ts';
import { providerContextRouteKey } from './context-endpoint.ts';
import { reconcileLibraryDefaultWindow, reconcileProviderContextWindows } from './context-windows.ts';

const home = useTestHome();

const saved = (fields: Partial<SavedModel> = {}): SavedModel => ({
  id: 'row',
  name: 'M',
  provider: 'custom',
  model: 'm',
  baseUrl: 'https://a.example/v1',
  contextLength: 65536,
  createdAt: 0,
  ...fields,
});
/**
 * The capital host and the trailing slash differ from `saved().baseUrl` on purpose: the account is
 * found only if both addresses reduce to the same endpoint.
 */
const account = (name: string, rest = '') => `  - name: ${name}\n    base_url: https://A.example/v1/\n${rest}`;
const one = `custom_providers: # mine\n${account('lan')}`;
/**
 * Without `selectedId` a new window is never written; only settings that already carry a matching
 * mark are updated or cleared.
 */
const reconcile = (text: string, entry: SavedModel, selectedId?: string) =>
  reconcileProviderContextWindows(text, null, new Set([providerContextRouteKey(entry)]), [entry], selectedId);
const settings = (text: string, row = 0) => valueAt(parseYaml(text).value, ['custom_providers', row, 'models', 'm']);

test("a saved model's window comes with its owner's mark, follows the library, and goes", () => {
  const written = reconcile(one, saved(), 'row');
  expect(written).toContain('# mine');
  expect(settings(written)).toMatchObject({ context_length: 65536 });
  // The field still equals the 65536 stored in the mark and the owner is still `row`, so 1000 may
  // replace it without the model being selected.
  const changed = reconcile(written, saved({ contextLength: 1000 }));
  expect(settings(changed)).toMatchObject({ context_length: 1000 });
  // With no length to write, the old field and its mark are removed together, which leaves an
  // empty mapping.
  expect(settings(reconcile(changed, saved({ contextLength: undefined })))).toEqual({});
});

test('a window that was changed by hand stays, and loses its mark', () => {
  // Both YAML spellings of the field are matched. The mark keeps its 65536, and that difference
  // from 32768 is what reveals the edit by hand.
  const byHand = reconcile(one, saved(), 'row').replace(/context_length: 65536|"context_length":65536/, (field) =>
    field.replace('65536', '32768'),
  );
  expect(settings(byHand)).toMatchObject({ context_length: 32768 });
  expect(settings(reconcile(byHand, saved({ contextLength: 1000 })))).toEqual({ context_length: 32768 });
});

// The first and third rows already hold one of the guarded fields, so no fresh window may be
// added; the third one's mark also fails the binding check. In the second, `models` is no mapping
// and offers no place to write.
test.each([
  ['a window of the user', `${one}    models: {m: {context_length: 5}}\n`],
  ['models as a list', `${one}    models: [m]\n`],
  ['a mark of another profile', `${one}    models: {m: {desktop_context_window_owner: '["x","row",5]'}}\n`],
])('left alone: %s', (_, text) => {
  expect(reconcile(text, saved(), 'row')).toBe(text);
});

test('an account that a box owns is left alone', () => {
  const models = [{ key: 'lan', boxSerialNumber: 's', groupKey: null }];
  const binding = { schemaVersion: 1, activeBoxSerial: 's', models, mcpServers: [] };
  // The manifest lists `lan` as a box's model key, and an account whose key or name is among those
  // keys is skipped.
  home.write('intranet-managed.json', JSON.stringify({ schemaVersion: 1, profileBindings: { default: binding } }));
  expect(reconcile(one, saved(), 'row')).toBe(one);
});

test('of two accounts at one endpoint only the one that the model names gets the window, in a field of its own', () => {
  const two = `custom_providers:\n${account('lan')}${account('wan')}`;
  // A bare `custom` names neither account, so no single owner can be determined and the text comes
  // back unchanged.
  expect(reconcile(two, saved(), 'row')).toBe(two);
  const written = reconcile(two, saved({ provider: 'custom:wan' }), 'row');
  expect(settings(written, 0)).toBeUndefined();
  // `context_length` would speak for both accounts at this endpoint, hence the separate field.
  expect(settings(written, 1)).toMatchObject({ desktop_route_context_length: 65536 });
});

test('the model block holds the window of a route that no account serves', () => {
  const model = 'model:\n  provider: custom\n  default: m\n  base_url: https://a.example/v1\n';
  const affected = new Set([providerContextRouteKey(saved())]);
  const run = (text: string) => reconcileLibraryDefaultWindow(text, null, affected, [saved()], 'row');
  expect(run(model)).toContain('context_length: 65536');
  // The account in `one` serves the same endpoint, so the window belongs there and the `model`
  // block has no claim to it.
  expect(run(model + one)).toBe(model + one);
});

test('the accounts that can hold a window, told apart by name', () => {
  const rest = '    model: m\n    api_mode: chat_completions\n';
  // `off` would match in every other respect, but the string "no" counts as disabled.
  const text = `custom_providers:\n${account('My Lan', rest)}${account('other', '    model: n\n')}providers:
  wan: {name: My Lan, api: https://a.example/v1, default_model: m, transport: chat_completions}
  off: {enabled: "no", api: https://a.example/v1, default_model: m, transport: chat_completions}\n`;
  const apiMode = 'chat_completions';
  // "My Lan" names two of them, so only the other one's own key is clear.
  expect(inspectContextAccounts(text, null, saved({ apiMode }))).toEqual({
    shared: true,
    apiMode,
    choices: [{ provider: 'custom:wan', label: 'My Lan', apiMode }],
  });
  // Without its `name` the entry is known by its key `wan`, so `custom:my-lan` now means one
  // account only and becomes a choice too.
  const unique = text.replace('name: My Lan, api', 'api');
  expect(inspectContextAccounts(unique, null, saved({ apiMode })).choices).toEqual([
    { provider: 'custom:my-lan', label: 'My Lan', apiMode },
    { provider: 'custom:wan', label: 'wan', apiMode },
  ]);
  expect(() => inspectContextAccounts('a: [', null, saved())).toThrow('model-context-config-invalid');
});
