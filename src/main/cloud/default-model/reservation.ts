/*
 * Keeps the first choice of a model open across an installation. Reserving creates a config file
 * with a neutral model block and records its digest; completing fills in the template's other
 * settings and compares the digest again. An unchanged block leaves the choice "pending" for a
 * later run, a changed one ends it as "abandoned".
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { editConfig, getConnectionConfig } from '../../engine-files/index.ts';
import { enginePaths, getActiveProfileNameSync, profilePaths } from '../../profile-paths/index.ts';
import { isMapping, parseYaml, type YamlSession } from '../../shared-files/index.ts';
import { digestModel, modelDigest, readState, writeState } from './state.ts';

export const isDefaultProfileInUse = () =>
  getConnectionConfig().mode === 'local' && getActiveProfileNameSync() === 'default';

/** Before the installer runs: else the model of the engine's template would pass for the user's choice. */
export function reserveFirstInstallConfig(): void {
  // A damaged record counts as a record too, so it is not overwritten here.
  if (!isDefaultProfileInUse() || readState()) return;
  const { configFile } = profilePaths('default');
  mkdirSync(dirname(configFile), { recursive: true });
  try {
    // With `wx` the check and the creation are one step: a file that appears just before is kept.
    writeFileSync(configFile, 'model:\n  provider: auto\n', { flag: 'wx', mode: 0o600 });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return; // somebody's own: never reserved
    throw error;
  }
  // Must describe the same block as the text written above, or completing would take the reserved
  // file for somebody's choice.
  writeState({ status: 'reserved', modelDigest: digestModel({ provider: 'auto' }) });
}

/** Once the engine has proved itself: the reserved file gets what the installer would have put there, but the model. */
export function completeFirstInstallConfig(): void {
  const state = readState();
  if (typeof state !== 'object' || state.status !== 'reserved') return;
  if (!existsSync(profilePaths('default').configFile)) return;
  const template = parseYaml(readFileSync(join(enginePaths.OSTREL_REPO, 'cli-config.yaml.example'), 'utf8')).value;
  if (!isMapping(template)) throw new Error('invalid install config template');
  const { model: _, ...settings } = template;
  editConfig('default', (config) => fillIn(config, [], settings));

  const now = modelDigest();
  if (now === state.modelDigest) writeState({ status: 'pending', modelDigest: now, generation: randomUUID() });
  else writeState({ status: 'abandoned', modelDigest: now });
}

function fillIn(config: YamlSession, path: string[], template: Record<string, unknown>): void {
  for (const [name, value] of Object.entries(template)) {
    // Just undefined counts as absent, so a `false` or a 0 stays. Mappings are merged key by key;
    // where a plain value meets a mapping, the present one stays.
    const present = config.get([...path, name]);
    if (present === undefined) config.set([...path, name], value);
    else if (isMapping(present) && isMapping(value)) fillIn(config, [...path, name], value);
  }
}
