import { cmpSemver } from '../../../shared/semver.ts';
import type { BundleManifest } from '../../../shared/skills/records.ts';
import { readMarker } from '../reading/markers.ts';
import { markerPath } from '../rules/layout.ts';
import { skillTarget } from '../target.ts';
import { changeSkills, stageMarker } from './change.ts';
import { swap } from './swap.ts';

/** Whether the default profile lacks this version of a factory bundle. A marker that can't be read proves none. */
export async function shouldSeedBundled(name: string, version: string): Promise<boolean> {
  const marker = await readMarker(markerPath(skillTarget().home, name)).catch(() => undefined);
  return !marker || cmpSemver(version, marker.version) === 1;
}

/** Records the shipped manifest, over what the installation wrote. After a failure that one stays, and serves as well. */
export async function writeBundledMarker(manifest: BundleManifest): Promise<void> {
  const target = skillTarget();
  await changeSkills(target, async () => {
    const installed = await readMarker(markerPath(target.home, manifest.name));
    const marker = stageMarker(target.home, { ...installed, ...manifest, source: 'factory' });
    return { needsRestart: await swap(target, { moves: [], marker }) };
  });
}
