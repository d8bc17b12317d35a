import { randomUUID } from 'node:crypto';
import { dirname, join } from 'node:path';
import { profilePaths } from '../../profile-paths/index.ts';
import { scalarText, unlessReadOnly } from '../../shared-files/index.ts';
import { editConfig, readConfigFile } from '../settings/config-file.ts';
import { readEnv, setEnvValuesIn } from '../settings/env-file.ts';

const NAME = 'QUORVEL_INSTALL_ID';

const idBeside = (envFile: string): string =>
  scalarText(readConfigFile(join(dirname(envFile), 'config.yaml')), [NAME])?.trim() ?? '';

/** Empty before the profile was prepared. */
export const installIdOf = (profile?: string): string =>
  readEnv(profile)[NAME]?.trim() || idBeside(profilePaths(profile).envFile);

/** Where `.env` is its owner's alone to change, `config.yaml` keeps the id: without one nobody gets the relay's token. */
export function giveInstallId(profile?: string): void {
  if (installIdOf(profile) || unlessReadOnly(() => ensureInstallId(profilePaths(profile).envFile))) return;
  const id = randomUUID();
  unlessReadOnly(() => void editConfig(profile, (config) => config.set(NAME, id), { create: true }));
}

/** The id by which services know this installation. It is made where neither `.env` nor `config.yaml` has one. */
export function ensureInstallId(envFile: string): string {
  let id = '';
  setEnvValuesIn(envFile, (present) => {
    const known = present[NAME]?.trim() || idBeside(envFile);
    id = known || randomUUID();
    return known ? {} : { [NAME]: id };
  });
  return id;
}
