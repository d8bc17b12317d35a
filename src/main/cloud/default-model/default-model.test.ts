/*
 * Drives the first choice of a model, and the later move away from a withdrawn one, with files in
 * an opened profile and a faked `fetch`. A test lays out the engine folder, serves a catalog, runs
 * the choice and then reads the model config or the state record. The order matters: what is
 * written before, during or after the answer decides who wins.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { DEEPSEEK_MODEL } from '../../../shared/models/managed-default.ts';
import {
  getConfigValue,
  getModelConfig,
  setConfigValue,
  setEnvValue,
  setModelConfig,
} from '../../engine-files/index.ts';
import { beginProfileRuntimeTransition } from '../../engine-state/index.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { FLASH, GLM, serveCatalog } from '../catalog/service.fixture.ts';
import { openProfile } from '../profile.fixture.ts';
import { alignRoute } from '../provisioning/route.ts';
import { hasValidManagedDefaultSelection } from '../route-proof.ts';
import { chooseFirstModel } from './first.ts';
import { completeFirstInstallConfig, reserveFirstInstallConfig } from './reservation.ts';
import { readState } from './state.ts';
import { refreshAndReconcileWithdrawnDefaultModel } from './withdrawn.ts';

afterEach(() => vi.restoreAllMocks());

const DEFAULT = { ...GLM, isDefault: true };
const chooseOwn = () => setModelConfig({ provider: 'openai', model: 'mine', baseUrl: '' });

/**
 * Without the engine folder `chooseFirstModel` stops at once, and with a `config.yaml` in place
 * `reserveFirstInstallConfig` would reserve nothing. The template has a model, which must not come
 * through, and two agent settings, which may.
 */
function withEngine() {
  const profile = openProfile();
  rmSync(join(profile.home, 'config.yaml'));
  mkdirSync(enginePaths.OSTREL_REPO, { recursive: true });
  const template = 'model:\n  default: example\nagent:\n  max_turns: 5\n  verbose: true\n';
  writeFileSync(join(enginePaths.OSTREL_REPO, 'cli-config.yaml.example'), template);
  return profile;
}

// The first catalog alone leaves one usable default. The others end at the shipped model, yet
// their revision stays `7` as long as a catalog was read; `seed-fallback` means that none arrived.
test.each([
  ['its default', [FLASH, DEFAULT], GLM.model, '7'],
  ['two defaults', [{ ...FLASH, isDefault: true }, DEFAULT], DEEPSEEK_MODEL, '7'],
  ['a disabled default', [{ ...DEFAULT, disabled: true }], DEEPSEEK_MODEL, '7'],
  ['a default at another host', [{ ...DEFAULT, baseUrl: 'https://other.example/v1' }], DEEPSEEK_MODEL, '7'],
  ['no answer', undefined, DEEPSEEK_MODEL, 'seed-fallback'],
])('the first model, from a catalog with %s, is proved and chosen once', async (_, models, model, revision) => {
  using _profile = withEngine();
  serveCatalog(models);
  expect(await chooseFirstModel()).toBe('applied');
  expect([getModelConfig().model, hasValidManagedDefaultSelection()]).toEqual([model, true]);
  expect(readState()).toMatchObject({ status: 'applied', revision });
  // An emptied model does not reopen the choice: the record says "applied", which is no longer
  // pending.
  setModelConfig({ provider: 'auto', model: '', baseUrl: '' });
  expect(await chooseFirstModel()).toBe('unchanged');
});

// `meanwhile` runs inside the faked request, when the state is already "pending". An own model
// changes the digest of the `model` block; a key leaves the digest alone but is looked for again;
// another setting touches neither, so GLM is still chosen.
test.each([
  ['a model of the user’s', chooseOwn, 'mine'],
  ['a key of the user’s', () => setEnvValue('OPENAI_API_KEY', 'sk-own'), ''],
  ['another setting', () => setConfigValue('approvals.mode', 'smart', 'default', { create: true }), GLM.model],
])('while the catalog is under way, %s is written', async (_, meanwhile, model) => {
  using _profile = withEngine();
  serveCatalog([DEFAULT], meanwhile);
  await chooseFirstModel();
  expect(getModelConfig().model).toBe(model);
});

test('a change of the model that is under way comes first', async () => {
  using _profile = withEngine();
  serveCatalog([DEFAULT]);
  const lease = beginProfileRuntimeTransition('default');
  const choosing = chooseFirstModel();
  // Gives the run time to get its catalog and to wait for the lease, so that the own model is
  // written while the run is held up.
  await new Promise((resolve) => setTimeout(resolve, 50));
  chooseOwn();
  lease?.release();
  expect([await choosing, getModelConfig().model]).toEqual(['unchanged', 'mine']);
});

test('an installation holds the choice until it ends, and brings the template but for its model', async () => {
  using _profile = withEngine();
  serveCatalog([DEFAULT]);
  reserveFirstInstallConfig();
  setConfigValue('agent.max_turns', 90);
  expect([await chooseFirstModel(), alignRoute('default')]).toEqual(['selection-required', false]);
  completeFirstInstallConfig();
  const settings = ['agent.max_turns', 'agent.verbose', 'model.default'].map((key) => getConfigValue(key));
  // The 90 written during the installation outlasts the template's 5, `verbose` is filled in, and
  // the template's model stays out.
  expect(settings).toEqual(['90', 'true', null]);
  expect(await chooseFirstModel()).toBe('applied');
});

test('a model chosen before or during an installation stays', () => {
  using profile = withEngine();
  reserveFirstInstallConfig();
  chooseOwn();
  completeFirstInstallConfig();
  expect(readState()).toMatchObject({ status: 'abandoned' });

  // Without its record the profile looks new again, but the config file is still there, so nothing
  // is reserved over it.
  rmSync(join(profile.home, 'catalog-default-state.json'));
  reserveFirstInstallConfig();
  expect([readState(), getModelConfig().model]).toEqual([undefined, 'mine']);
});

test.each([
  [{ retired: true }, GLM.model],
  [{ disabled: true }, GLM.model],
  [{ retired: true, disabled: true }, FLASH.model],
])('a default that is marked %o becomes %s', async (marks, model) => {
  using _profile = withEngine();
  serveCatalog([DEFAULT]);
  await chooseFirstModel();
  // FLASH is the default here in all three cases. That alone moves nobody: GLM has to be both
  // retired and disabled.
  serveCatalog([
    { ...GLM, ...marks },
    { ...FLASH, isDefault: true },
  ]);
  await refreshAndReconcileWithdrawnDefaultModel('default');
  expect([getModelConfig().model, hasValidManagedDefaultSelection()]).toEqual([model, true]);
});
