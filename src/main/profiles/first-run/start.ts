import { getActiveProfileNameSync } from '../../engine-files/index.ts';
import { enginePlace } from '../../engine-state/index.ts';
import { pinProfile } from './bootstrap.ts';
import { migrateLegacyVisionSeed } from './legacy-vision.ts';

/** For the profiles that are in use at once: at each start, and when the engine has just been installed. */
export function pinProfilesInUse(): void {
  pinProfile();
  const active = getActiveProfileNameSync();
  if (active !== 'default' && enginePlace() === 'local') pinProfile(active);
}

/** Never rejects. */
export async function migrateProfiles(): Promise<void> {
  try {
    await migrateLegacyVisionSeed((file) => console.info('[legacy-vision] migrated', file));
  } catch {
    // The folder of the profiles can't be listed; the next start tries again.
    console.warn('[legacy-vision] migration unavailable');
  }
}
