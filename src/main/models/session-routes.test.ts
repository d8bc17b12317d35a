/*
 * Runs the setters and getters of picked and proven routes against the stores of a test profile,
 * then the handler and the migration that build on them. Most tests start from the records below
 * and change one field, so that a single rule decides the outcome. A store has to be made before
 * anything is set, because the setters keep nothing without one.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { QUORVEL_NEWAPI_BASE_URL_DEFAULT } from '../../shared/cloud-service.ts';
import type { SessionRouteRecord } from '../../shared/models/session-route.ts';
import { createModelsHandlers } from './handlers.ts';
import { useTestProfile } from './profile.fixture.ts';
import { resolveLocalSessionRouteMigration } from './route-migration.ts';
import { getSessionModelOverride, setSessionModelOverride } from './session-override.ts';
import {
  getNearestLineageSessionRouteRecord,
  getSessionRouteRecord,
  isValidSessionRouteRecord,
  setSessionRouteRecord,
} from './session-record.ts';

const profile = useTestProfile();
/**
 * Has no apiMode, which is another choice than an empty one. The proven record spreads it, so both
 * name the same route.
 */
const picked = { provider: 'openai', model: 'm', baseUrl: '' };
const proven: SessionRouteRecord = {
  schemaVersion: 2,
  sessionId: 's',
  ...picked,
  apiModePresent: false,
  apiMode: '',
  routeKind: 'byok',
  credentialSlot: null,
  capabilitySetId: null,
  capabilitySetVersion: null,
  provenance: 'agent-live',
  migrationVersion: 1,
};
/**
 * The address stays '' from the picked route, as a managed record requires, and the provider 'GLM'
 * belongs to the slot 'zai'.
 */
const managed: SessionRouteRecord = {
  ...proven,
  provider: 'GLM',
  routeKind: 'managed',
  credentialSlot: 'zai',
  capabilitySetId: 'quorvel-managed-deepseek-zai',
  capabilitySetVersion: 1,
};

test('a picked model is kept with its conversation, in the store of its own profile', async () => {
  profile.store().close();
  // Both profiles get a store, so the null from 'default' below shows that they are separate, not
  // that a store is lacking.
  profile.store({}, 'work').close();
  await setSessionModelOverride('s', { ...picked, apiMode: '' }, 'work');
  // Without a mode the column holds null and the getter leaves the key out; the '' of 's' has to
  // come back as ''.
  await setSessionModelOverride('t', picked, 'work');
  expect(getSessionModelOverride('s', 'work')).toEqual({ ...picked, apiMode: '' });
  expect(getSessionModelOverride('t', 'work')).toEqual(picked);
  expect(getSessionModelOverride('s', 'default')).toBeNull();
  await setSessionModelOverride('s', null, 'work');
  expect(getSessionModelOverride('s', 'work')).toBeNull();
});

test('a conversation keeps its model when only a later release knows its API mode', async () => {
  const store = profile.store();
  await setSessionModelOverride('s', { ...picked, apiMode: 'chat_completions' }, 'default');
  // Written straight into the table, past the normalizing in the setter. The getter then drops the
  // mode alone and keeps provider, model and address.
  store.exec(`UPDATE desktop_session_model_overrides SET api_mode = 'later'`);
  store.close();
  expect(getSessionModelOverride('s', 'default')).toEqual(picked);
});

test('a conversation follows its server that has moved', async () => {
  const server = (host: string) => ({ provider: 'custom:vllm', baseUrl: `http://${host}:1/v1` });
  profile.store().close();
  await setSessionRouteRecord({ ...proven, ...server('127.0.0.1'), routeKind: 'local' }, 'default');
  const { local } = createModelsHandlers(vi.fn(), vi.fn());
  // The handler is asked because getSessionModelOverride itself gives back the address in the row
  // as it stands.
  const read = local?.['get-session-model-override'] as typeof getSessionModelOverride;
  expect(read('s', 'default')).toMatchObject(server('127.0.0.1'));
  profile.write('config.yaml', 'custom_providers: [{name: vllm, base_url: "http://127.0.0.2:1/v1"}]');
  expect(read('s', 'default')).toMatchObject(server('127.0.0.2'));
  expect(resolveLocalSessionRouteMigration('s', 'm', 'default')).toMatchObject(server('127.0.0.2'));
});

// Each change turns a good choice into one that the setter drops: a placeholder in other letters,
// a blank name, and managed addresses that differ only by a closing slash or by the default port
// of https.
test.each([
  { provider: 'Unknown' },
  { model: ' ' },
  { baseUrl: `${QUORVEL_NEWAPI_BASE_URL_DEFAULT}/` },
  { baseUrl: 'https://relay.example:443/v1' },
])('no route of its own: %j', async (change) => {
  profile.write('.env', 'QUORVEL_IDENTITY_URL=https://id.example\nQUORVEL_NEWAPI_BASE_URL=https://relay.example/v1\n');
  profile.store().close();
  // A good choice comes first, so the test also shows that a dropped one doesn't erase what was
  // there.
  await setSessionModelOverride('s', picked, 'default');
  await setSessionModelOverride('s', { ...picked, ...change }, 'default');
  expect(getSessionModelOverride('s', 'default')).toEqual(picked);
});

test('what the engine proved outlasts the same choice by hand, not another one', async () => {
  profile.store().close();
  expect(await setSessionRouteRecord(proven, 'default')).toBe(true);
  // Provider, model, address and the missing mode all equal the proven ones, so the write is
  // skipped and the schema 2 row stays.
  await setSessionModelOverride('s', picked, 'default');
  expect(getSessionRouteRecord('s', 'default')).toEqual(proven);
  expect(getSessionModelOverride('s', 'default')).toEqual(picked);
  // An empty mode isn't a missing one, so this counts as another choice: it overwrites the row
  // with schema 1, and the proven record is gone.
  await setSessionModelOverride('s', { ...picked, apiMode: '' }, 'default');
  expect(getSessionRouteRecord('s', 'default')).toBeNull();
  expect(getSessionModelOverride('s', 'default')).toEqual({ ...picked, apiMode: '' });
});

test('a model is kept although another program writes to the store for a second', async () => {
  const other = profile.store();
  // Takes the write lock at once, before either setter starts.
  other.exec('BEGIN IMMEDIATE');
  const kept = [setSessionRouteRecord(proven, 'default'), setSessionModelOverride('t', picked, 'default')];
  // The COMMIT comes from this same thread, so the setters must wait for the lock without blocking
  // it.
  await wait(1000);
  other.exec('COMMIT');
  other.close();
  expect(await Promise.all(kept)).toEqual([true, undefined]);
  expect(getSessionRouteRecord('s', 'default')).toEqual(proven);
  expect(getSessionModelOverride('t', 'default')).toEqual(picked);
});

test('without a store nothing is kept, and the caller hears it', async () => {
  expect(await setSessionRouteRecord(proven, 'default')).toBe(false);
  // The setter of a picked model resolves without an error here; only the one above reports the
  // lack of a store, by its false.
  await setSessionModelOverride('s', picked, 'default');
  expect(getSessionModelOverride('s', 'default')).toBeNull();
});

test("an earlier release's table gains what it lacks and keeps its rows", async () => {
  const store = profile.store();
  store.exec(`
    CREATE TABLE desktop_session_model_overrides (session_id TEXT PRIMARY KEY, provider TEXT NOT NULL,
      model TEXT NOT NULL, base_url TEXT NOT NULL DEFAULT '', updated_at REAL NOT NULL DEFAULT (strftime('%s', 'now')));
    INSERT INTO desktop_session_model_overrides (session_id, provider, model) VALUES ('old', 'openai', 'm');`);
  store.close();
  // Read before any write, while the later columns are still absent: the mode is undefined and
  // left out.
  expect(getSessionModelOverride('old', 'default')).toEqual(picked);
  // This first write adds the missing columns. The old row gets their defaults, among them schema
  // 1, so it still reads as picked and not as proven.
  expect(await setSessionRouteRecord(managed, 'default')).toBe(true);
  expect(getSessionRouteRecord('s', 'default')).toEqual(managed);
  expect(getSessionRouteRecord('old', 'default')).toBeNull();
  expect(getSessionModelOverride('old', 'default')).toEqual(picked);
});

// The mode with a trailing space passes because the validator only asks for text; its name is
// normalized when the record is set. 'deepseek' fails as its slot isn't 'zai', and a mode fails
// while its flag is false.
test.each<[expected: boolean, record: object]>([
  [true, managed],
  [true, { ...proven, apiModePresent: true, apiMode: 'chat_completions ' }],
  [false, { ...managed, baseUrl: 'https://a.example' }],
  [false, { ...managed, provider: 'deepseek' }],
  [false, { ...managed, capabilitySetVersion: 2 }],
  [false, { ...proven, credentialSlot: 'zai' }],
  [false, { ...proven, apiMode: 'chat_completions' }],
  [false, { ...proven, baseUrl: QUORVEL_NEWAPI_BASE_URL_DEFAULT }],
  [false, { ...proven, migrationVersion: 0 }],
  [false, { ...proven, provenance: 'hearsay' }],
])('whether a record can be trusted (%s): %j', (expected, record) => {
  expect(isValidSessionRouteRecord(record, 'default')).toBe(expected);
});

test('a conversation inherits the route of its nearest ancestor, and a circle of parents ends', async () => {
  // Each key is a conversation and each value its parent. The search from 'grandchild' passes
  // 'child', which has no record, and finds 's'; from 'a' it reaches 'b', whose parent 'a' was
  // already visited.
  profile.store({ s: null, child: 's', grandchild: 'child', a: 'b', b: 'a' }).close();
  await setSessionRouteRecord(proven, 'default');
  expect(getNearestLineageSessionRouteRecord('grandchild', 'default')).toEqual({
    ...proven,
    sessionId: 'grandchild',
    provenance: 'lineage',
  });
  expect(getNearestLineageSessionRouteRecord('a', 'default')).toBeNull();
});

test('an old conversation finds its route by the one saved model of that name, else by its ancestor', async () => {
  const row = { id: 'a', name: 'A', provider: 'ollama', model: 'm', baseUrl: 'http://192.168.1.5:11434/v1' };
  profile.store({ s: null, child: 's' }).close();
  await setSessionRouteRecord(proven, 'default');
  const found = () => resolveLocalSessionRouteMigration('child', ' m ', 'default');
  // Two rows share the model's name, yet the one at the public address must not make the answer
  // ambiguous.
  profile.write('models.json', [row, { ...row, id: 'b', baseUrl: 'http://evil.example/v1' }]);
  expect(found()).toMatchObject({ provider: 'ollama', routeKind: 'local', provenance: 'library-unique' });
  // With an empty address the second row does compete, so no single one is left and the ancestor's
  // route is taken.
  profile.write('models.json', [row, { ...row, id: 'b', baseUrl: '' }]);
  expect(found()).toMatchObject({ provider: 'openai', provenance: 'lineage', sessionId: 'child' });
  // No saved row is called 'other', and the ancestor's route names 'm', so neither source may
  // answer.
  expect(resolveLocalSessionRouteMigration('child', 'other', 'default')).toBeNull();
});
