import { relative } from 'node:path';
import { PROVIDER_BASE_URLS } from '../../../shared/models/providers.ts';
import { editConfig, listProfileNames, readConfigDocument, setAuxiliaryRoute } from '../../engine-files/index.ts';
import { enginePaths, profilePaths } from '../../profile-paths/index.ts';
import { valueAt } from '../../shared-files/index.ts';

const SEED = { provider: 'dashscope', model: 'qwen3.7-plus', base_url: PROVIDER_BASE_URLS.dashscope };

const isSeed = (vision: unknown) => Object.entries(SEED).every(([field, value]) => valueAt(vision, [field]) === value);

/** Gives images back to the engine's own choice where earlier versions routed them for the user. Answers how often. */
export async function migrateLegacyVisionSeed(onMigrated: (file: string) => void = () => {}): Promise<number> {
  let count = 0;
  for (const profile of await listProfileNames()) {
    const file = relative(enginePaths.OSTREL_HOME, profilePaths(profile).configFile);
    try {
      if (!isSeed(valueAt(readConfigDocument(profile), ['auxiliary', 'vision']))) continue;
      const migrated = editConfig(profile, (config) => {
        if (isSeed(config.get('auxiliary.vision'))) setAuxiliaryRoute(config, 'vision', {});
      });
      if (!migrated) continue;
      count += 1;
      onMigrated(file);
    } catch {
      // One profile's file is no reason to pass over those behind it.
      console.warn('[legacy-vision] not migrated', file);
    }
  }
  return count;
}
