import { randomUUID } from 'node:crypto';
import { profilePaths } from '../../profile-paths/index.ts';
import { unlessReadOnly } from '../../shared-files/index.ts';
import { editConfig, getConfigValue } from '../settings/config-file.ts';
import { readEnv, setEnvValuesIn } from '../settings/env-file.ts';

const NAME = 'QUORVEL_INSTALL_ID';

/** Empty before the profile was prepared. */
export const installIdOf = (profile?: string): string =>
  readEnv(profile)[NAME]?.trim() || (getConfigValue(NAME, profile)?.trim() ?? '');

/** Where `.env` is its owner's alone to change, `config.yaml` keeps the id: without one nobody gets the relay's token. */
export function giveInstallId(profile?: string): void {
  if (installIdOf(profile) || unlessReadOnly(() => ensureInstallId(profilePaths(profile).envFile))) return;
  const id = randomUUID();
  unlessReadOnly(() => void editConfig(profile, (config) => config.set(NAME, id), { create: true }));
}

/** The id by which services know this installation. It is made where the `.env` file has none, or an empty one. */
export function ensureInstallId(envFile: string): string {
  let id = '';
  setEnvValuesIn(envFile, (present) => {
    const known = present.QUORVEL_INSTALL_ID?.trim();
    id = known || randomUUID();
    return known ? {} : { QUORVEL_INSTALL_ID: id };
  });
  return id;
}
