import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

export interface MakerMirrors {
  /** In the order in which they are tried, without a slash at the end. */
  mirrors: string[];
  updateKey: string;
}

/** What the build wrote beside the application from its settings. */
export async function readMakerMirrors(resources: string): Promise<MakerMirrors> {
  const stored = await readFile(join(resources, 'engine-release.json'), 'utf8')
    .then(JSON.parse)
    .catch(() => undefined); // such a build knows no mirrors
  const listed: unknown[] = Array.isArray(stored?.mirrors) ? stored.mirrors : [];
  return {
    mirrors: listed.filter((mirror) => typeof mirror === 'string').map((mirror) => mirror.replace(/\/+$/, '')),
    updateKey: typeof stored?.updateKey === 'string' ? stored.updateKey : '',
  };
}
