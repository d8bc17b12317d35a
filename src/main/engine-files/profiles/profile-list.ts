import { access, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { ProfileSummary } from '../../../shared/engine/profiles.ts';
import {
  enginePaths,
  getActiveProfileNameSync,
  isValidNamedProfileName,
  profileHome,
} from '../../profile-paths/index.ts';
import { isMissing } from '../../roots/index.ts';
import { getModelConfig } from '../model/model-config.ts';
import { readProfileMeta } from './profile-meta.ts';

/** The profiles of this data root, the default one first. */
export async function listProfileNames(): Promise<string[]> {
  return ['default', ...(await foldersIn(enginePaths.PROFILES_DIR)).filter(isValidNamedProfileName).sort()];
}

export async function listProfiles(
  isGatewayRunning: (profile: string) => boolean | Promise<boolean> = () => false,
): Promise<ProfileSummary[]> {
  const active = getActiveProfileNameSync();
  return Promise.all(
    (await listProfileNames()).map(async (id): Promise<ProfileSummary> => {
      const { provider, model } = readable(() => getModelConfig(id));
      const { color, avatar } = readable(() => readProfileMeta(id));
      return {
        id,
        name: id,
        isDefault: id === 'default',
        isActive: id === active,
        model,
        provider,
        skillCount: await countSkills(join(profileHome(id), 'skills')).catch(() => 0),
        gatewayRunning: await isGatewayRunning(id),
        ...(color && { color }),
        ...(avatar && { avatar }),
      };
    }),
  );
}

/** One file that can't be opened must not hide all profiles. */
function readable<T extends object>(read: () => T): Partial<T> {
  try {
    return read();
  } catch (error) {
    console.warn('[profiles] a profile can not be read whole', error);
    return {};
  }
}

/** Skills lie in `skills` itself or one level below it, in a folder for their category. */
async function countSkills(folder: string, depth = 2): Promise<number> {
  const counts = (await foldersIn(folder)).map(async (name) => {
    const path = join(folder, name);
    const isSkill = await access(join(path, 'SKILL.md')).then(
      () => true,
      () => false,
    );
    return isSkill ? 1 : depth > 1 ? countSkills(path, depth - 1) : 0;
  });
  return (await Promise.all(counts)).reduce((sum, count) => sum + count, 0);
}

async function foldersIn(folder: string): Promise<string[]> {
  try {
    const entries = await readdir(folder, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory() || entry.isSymbolicLink()).map(({ name }) => name);
  } catch (error) {
    if (isMissing(error) || (error as NodeJS.ErrnoException).code === 'ENOTDIR') return [];
    throw error;
  }
}
