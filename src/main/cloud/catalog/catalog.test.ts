/*
 * Follows catalogs from the served answer through `refreshLocalModelCatalog` into the library and
 * the cache, and checks what the list, the route proof and the readiness make of them. Tests that
 * touch files open a profile with `using`, so it is disposed of when their block ends, also after
 * a failed expectation. The profile has to be open before anything is served, stored or listed.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { setEnvValue } from '../../engine-files/index.ts';
import { ensureManagedModel, readModels } from '../../model-library/index.ts';
import { openProfile, RELAY } from '../profile.fixture.ts';
import { managedRouteProof } from '../route-proof.ts';
import { migrateLocalCatalogSessionScope, readModelCatalog, storeCatalog } from './cache.ts';
import { type CatalogContext, catalogContext } from './context.ts';
import { parseCatalog } from './document.ts';
import { catalogReadiness } from './readiness.ts';
import { refreshLocalModelCatalog } from './refresh.ts';
import { FLASH, GLM, serveCatalog } from './service.fixture.ts';
import { listLocalCatalogModels } from './view.ts';

afterEach(() => vi.restoreAllMocks());

async function refresh(...served: Parameters<typeof serveCatalog>) {
  serveCatalog(...served);
  return (await refreshLocalModelCatalog()).status;
}
const listed = (model: string) => listLocalCatalogModels('default').find((row) => row.model === model);
/**
 * Naming the subject lets a test play several logins without signing in. The cast holds while the
 * open profile has the relay's addresses; without them `catalogContext` gives nothing.
 */
const contextOf = (subject: string) => catalogContext('default', subject) as CatalogContext;

test.each([{ model: ' ' }, { supportsVision: null }, { isDefault: 'true' }, { baseUrl: 1 }, { badge: {} }])(
  'one row with %o refuses the whole catalog, and the last good one holds',
  async (fault) => {
    using _profile = openProfile();
    const faulty = [GLM, { ...FLASH, ...fault }];
    // The order matters: with an empty cache the refusal ends in 'none', and after a good catalog
    // the same refusal ends in 'cached'.
    expect(await refresh(faulty)).toBe('none');
    expect(await refresh([FLASH])).toBe('fresh');
    expect(await refresh(faulty)).toBe('cached');
    // GLM's row was sound in both faulty catalogs. Its absence shows that no part of a refused
    // catalog reaches the library.
    expect(readModels().map(({ model }) => model)).not.toContain(GLM.model);
  },
);

test('an unknown health is only left out, and a long message is cut between characters', () => {
  const models = [
    { ...FLASH, health: 7, healthMessage: 'down' },
    { ...GLM, health: 'outage', healthMessage: '😀'.repeat(200) },
  ];
  // FLASH loses 'down' along with its unknown health, since a message is kept only beside an
  // outage.
  expect(parseCatalog({ version: '1', models })?.models).toEqual([
    { ...FLASH, baseUrl: '' },
    { ...GLM, baseUrl: '', health: 'outage', healthMessage: '😀'.repeat(120) },
  ]);
});

test('each served model can be proved, also one that names the relay beside its shipped row', async () => {
  using _profile = openProfile();
  ensureManagedModel(RELAY);
  // The trailing slash still counts as the relay's address, so FLASH is saved without one, like
  // the shipped row. The disabled row is left out of the library and has nothing to be proved by.
  await refresh([{ ...FLASH, baseUrl: `${RELAY}/` }, GLM, { ...GLM, model: 'gone', disabled: true }]);
  const isProved = (row: typeof GLM) => managedRouteProof('default', { ...row, baseUrl: '' }, RELAY) !== null;
  expect([FLASH, GLM, { ...GLM, model: 'gone' }].map(isProved)).toEqual([true, true, false]);
});

test('an answer for a service that is no longer the profile’s changes nothing', async () => {
  using _profile = openProfile();
  // The new address changes the scope of the context, so `isCurrent` turns false and the answer is
  // dropped before the library and the cache are touched.
  expect(await refresh([GLM], () => setEnvValue('QUORVEL_IDENTITY_URL', 'https://other.example'))).toBe('none');
  expect(listed(GLM.model)).toBeUndefined();
});

test('the cache keeps logins apart, names none, follows a login to its account and outlives the process', async () => {
  let stored = '';
  {
    using profile = openProfile();
    // Valid JSON without any snapshot: `storedSnapshots` finds nothing in it, and the next
    // `storeCatalog` writes over it.
    writeFileSync(join(profile.home, 'model-catalog.json'), '[]');
    storeCatalog(contextOf('secret-token'), { version: '1', models: [{ ...GLM, baseUrl: '' }] });
    await migrateLocalCatalogSessionScope('secret-token', 'account:1');
    // The newest snapshot now stands at the top of the file, so account:1 has to survive below
    // `snapshots`.
    storeCatalog(contextOf('account:2'), { version: '2', models: [] });
    stored = readFileSync(join(profile.home, 'model-catalog.json'), 'utf8');
  }
  expect(stored).not.toContain('secret-token');
  using later = openProfile();
  // Snapshots in memory are keyed by the path of the file. A home at another path misses them and
  // has to read this copy, as a new process would.
  writeFileSync(join(later.home, 'model-catalog.json'), stored);
  const rowsOf = (subject: string) => readModelCatalog(contextOf(subject))?.length;
  // A stored catalog without models answers 0, which is different from undefined for an account
  // that has nothing stored.
  expect(['account:1', 'account:2', 'account:3'].map(rowsOf)).toEqual([1, 0, undefined]);
});

test('the list shows the catalog’s names and withdrawals; the library, and a user with a key, keep their own', async () => {
  using _profile = openProfile({ library: [{ name: 'DeepSeek V4 Flash', provider: 'deepseek', model: 'old' }] });
  ensureManagedModel(RELAY);
  await refresh([{ ...FLASH, health: 'outage' }]);
  // 'Flash' is the catalog's name, shown by the list alone: the library still has 'DeepSeek V4
  // Flash', as the expectation after the key is set shows.
  expect(listed(FLASH.model)).toMatchObject({ name: 'Flash', health: 'outage', catalogAvailable: true });
  expect(listed('deepseek-v4-pro')).toMatchObject({ catalogAvailable: false });
  expect(listed('old')?.suggestedManagedRecordIds).toEqual([listed(FLASH.model)?.id]);

  setEnvValue('DEEPSEEK_API_KEY', 'sk-own');
  expect(listed(FLASH.model)).toMatchObject({ name: 'DeepSeek V4 Flash', managedCatalogCurrent: true });
  expect(listed('deepseek-v4-pro')).not.toHaveProperty('catalogAvailable');
});

test('an outage stops a chat, and a withdrawn model gets the default as a suggestion', async () => {
  using _profile = openProfile();
  ensureManagedModel(RELAY);
  await refresh([
    { ...FLASH, health: 'outage', healthMessage: 'Back at noon' },
    { ...GLM, isDefault: true },
  ]);
  expect(catalogReadiness('default', FLASH)).toMatchObject({ code: 'MODEL_OUTAGE', message: 'Back at noon' });
  // An outage counts for chat_completions or an unnamed protocol. Here it is passed over, and as
  // FLASH is still in the catalog, no suggestion follows.
  expect(catalogReadiness('default', { ...FLASH, apiMode: 'anthropic_messages' })).toEqual({ ok: true });
  // This model is in the library but not in the catalog, so it counts as withdrawn. GLM is
  // suggested as the single default; a second default would leave no suggestion.
  expect(catalogReadiness('default', { ...FLASH, model: 'deepseek-v4-pro' })).toEqual({
    ok: true,
    suggestedModel: { provider: 'zai', model: GLM.model, baseUrl: RELAY },
  });
});

// A row is taken when it lies at the relay or at an address that belongs to its own provider.
// Groq's address under 'openai' shows that being some known provider's address is not enough.
test.each([
  ['openai', 'https://keys.example/v1', false],
  ['openai', 'https://api.openai.com/v1', true],
  ['openai', 'https://api.groq.com/openai/v1', false],
  ['nvidia', 'https://integrate.api.nvidia.com/v1', true],
  ['custom', 'https://keys.example/v1', false],
  ['zai', RELAY, true],
])('a row of %s at %s gets into the library: %s', async (provider, baseUrl, taken) => {
  using _profile = openProfile();
  // The status is 'fresh' in each case: a row at a foreign address is left out by itself, while a
  // malformed one refuses the whole catalog.
  expect(await refresh([GLM, { name: 'Odd', provider, model: 'odd', baseUrl }])).toBe('fresh');
  expect(listed('odd') !== undefined).toBe(taken);
});

test('a catalog of 8,000 rows costs seconds, not minutes', async () => {
  using _profile = openProfile();
  const rows = Array.from({ length: 8000 }, (_, index) => ({ ...GLM, name: `GLM ${index}`, model: `glm-${index}` }));
  const begun = process.cpuUsage();
  await refresh(rows);
  // The second round meets a library that already holds the 8,000 rows. Comparing each row with
  // each would take 64 million steps.
  await refresh(rows);
  expect(listed('glm-7999')).toMatchObject({ name: 'GLM 7999', managedCatalogCurrent: true });
  // `cpuUsage` gives the microseconds spent since `begun`. CPU time leaves out waiting, so a busy
  // machine disturbs the limit less than a clock would.
  expect(process.cpuUsage(begun).user / 1e6).toBeLessThan(10);
});
