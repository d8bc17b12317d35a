import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { enginePaths } from '../../profile-paths/index.ts';
import {
  installBundle,
  listInstalledBundles,
  shouldSeedBundled,
  skillTarget,
  writeBundledMarker,
} from '../../skills/index.ts';
import { retireFactoryDefaults } from './retirement.ts';

interface FactoryBundles {
  /** A gateway that runs still has what was there before. */
  needsRestart: boolean;
  error?: string;
}

/** Keeps the default profile's factory bundles as this build ships them. Never rejects. */
export async function bootstrapFactoryBundles(resources: string): Promise<FactoryBundles> {
  let needsRestart = false;
  if (!existsSync(enginePaths.OSTREL_REPO)) return { needsRestart };
  try {
    const manifest = JSON.parse(await readFile(join(resources, 'write-skill-manifest.json'), 'utf8'));
    const { name, version } = manifest;
    const installed = (await listInstalledBundles(skillTarget())).find((marker) => marker.name === name);
    if ((!installed || installed.source === 'factory') && (await shouldSeedBundled(name, version))) {
      const result = await installBundle(join(resources, `${name}-${version}.tar.gz`), 'factory');
      if (!result.success)
        return { needsRestart, error: [result.error, result.values?.reason].filter(Boolean).join(': ') };
      needsRestart = result.needsRestart;
      await writeBundledMarker(manifest);
    }
    const retired = JSON.parse(await readFile(join(resources, 'retired-factory-v072.json'), 'utf8'));
    await retireFactoryDefaults(retired, () => {
      needsRestart = true;
    });
    return { needsRestart };
  } catch (error) {
    return { needsRestart, error: (error as Error).message };
  }
}
