/**
 * What a box owns in a profile is recorded in the data root, for all profiles together, and so in no backup. Without it
 * the box's entries in the restored files would count as the user's. A copy travels in a folder that the engine packs.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { removeWhenFree, textWhenFree } from '../../platform/files/index.ts';
import { checkedManifest, profileOwnership, recordOwnership } from '../box-manifest/index.ts';
import { enginePaths, profileHome } from '../profile-paths/index.ts';
import { safeWriteFile } from '../shared-files/index.ts';

const copyOf = (profile: string) => join(profileHome(profile), 'desktop', 'backup-box-record.json');

/** A record that is damaged has switched the box off, and is no reason to refuse the conversations. */
function orWithout(work: () => void): void {
  try {
    work();
  } catch (error) {
    console.warn("[backup] without the record of the box's entries:", (error as Error).name);
  }
}

export const discardBoxRecord = (profile: string): void => orWithout(() => removeWhenFree(copyOf(profile)));

/** Also an empty one: it says that nothing in these files is a box's. */
export function packBoxRecord(profile: string): void {
  discardBoxRecord(profile);
  orWithout(() => {
    const binding = profileOwnership(enginePaths.OSTREL_HOME, profileHome(profile));
    if (existsSync(profileHome(profile))) safeWriteFile(copyOf(profile), JSON.stringify(binding));
  });
}

/** After an archive without one, the record stays as it is. */
export function adoptBoxRecord(profile: string): void {
  if (!existsSync(copyOf(profile))) return;
  orWithout(() => recordOwnership(profile, checkedManifest(JSON.parse(textWhenFree(copyOf(profile))))));
  discardBoxRecord(profile);
}
