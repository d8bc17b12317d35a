import { chooseFirstModel, type FirstModelOutcome, hasFirstModelState } from '../../cloud/index.ts';
import { listProfileNames } from '../../engine-files/index.ts';
import { enginePlace } from '../../engine-state/index.ts';
import { nameServersAtFirstStart } from '../../model-library/index.ts';
import { getActiveProfileNameSync } from '../../profile-paths/index.ts';
import { bootstrapDefaultProvider, pinProfile } from './bootstrap.ts';
import { migrateLegacyVisionSeed } from './legacy-vision.ts';

/**
 * At each start, and when the engine has just been installed. The profiles in use are prepared before this returns; only
 * the choice of a first model waits, for the maker's catalog. Never rejects.
 */
export async function bootstrapFirstInstallModel(): Promise<FirstModelOutcome> {
  const active = getActiveProfileNameSync();
  const isLocal = enginePlace() === 'local';
  const preserveModelCapability = !isLocal || active !== 'default' || hasFirstModelState();
  bootstrapDefaultProvider(undefined, { deferManagedDefault: true, preserveModelCapability });
  if (isLocal && active !== 'default') pinProfile(active);

  const outcome = await chooseFirstModel();
  // The file may have been made just now.
  if (outcome === 'applied') pinProfile();
  return outcome;
}

/** Never rejects. */
export async function migrateProfiles(): Promise<void> {
  try {
    nameServersAtFirstStart(await listProfileNames());
    await migrateLegacyVisionSeed((file) => console.info('[legacy-vision] migrated', file));
  } catch {
    // The folder of the profiles can't be listed; the next start tries again.
    console.warn('[legacy-vision] migration unavailable');
  }
}
