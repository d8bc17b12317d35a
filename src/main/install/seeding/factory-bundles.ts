import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { enginePaths } from '../../engine-files/index.ts';
import { retireFactoryDefaults } from './retirement.ts';

export interface FactoryBundles {
  /** A gateway that runs still has what was there before. */
  needsRestart: boolean;
  error?: string;
}

/** Keeps the default profile's factory bundles as this build ships them. Never rejects. */
export async function bootstrapFactoryBundles(resources: string): Promise<FactoryBundles> {
  let needsRestart = false;
  if (!existsSync(enginePaths.OSTREL_REPO)) return { needsRestart };
  try {
    const retired = JSON.parse(await readFile(join(resources, 'retired-factory-v072.json'), 'utf8'));
    await retireFactoryDefaults(retired, () => {
      needsRestart = true;
    });
    return { needsRestart };
  } catch (error) {
    return { needsRestart, error: (error as Error).message };
  }
}
