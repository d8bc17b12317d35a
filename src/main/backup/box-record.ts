/**
 * What a box owns in a profile is recorded in the data root, for all profiles together, and so in no backup. Without it
 * the box's entries in the restored files would count as the user's. A copy travels in a folder that the engine packs.
 */
import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { removeWhenFree, textWhenFree } from '../../platform/files/index.ts';
import { checkedManifest, manifestFile, profileOwnership, recordOwnership } from '../box-manifest/index.ts';
import { listProfileNames } from '../engine-files/index.ts';
import { enginePaths, profileHome } from '../profile-paths/index.ts';
import { safeWriteFile } from '../shared-files/index.ts';
import { BOX_RECORD, BROUGHT_BOX_RECORD } from './contents/names.ts';

const broughtTo = (profile: string) => join(profileHome(profile), BROUGHT_BOX_RECORD);

/** A record that is damaged has switched the box off, and is no reason to refuse the conversations. */
function orWithout(work: () => void): void {
  try {
    work();
  } catch (error) {
    console.warn("[backup] without the record of the box's entries:", (error as Error).name);
  }
}

export function discardBoxRecord(profile: string): void {
  for (const name of [BOX_RECORD, BROUGHT_BOX_RECORD])
    orWithout(() => removeWhenFree(join(profileHome(profile), name)));
}

/** Also an empty one: it says that nothing in these files is a box's. */
export function packBoxRecord(profile: string): void {
  discardBoxRecord(profile);
  orWithout(() => {
    const binding = profileOwnership(enginePaths.OSTREL_HOME, profileHome(profile));
    if (existsSync(profileHome(profile)))
      safeWriteFile(join(profileHome(profile), BOX_RECORD), JSON.stringify(binding));
  });
}

/** After an archive without one, the record stays as it is. */
export function adoptBoxRecord(profile: string): void {
  const file = broughtTo(profile);
  if (!existsSync(file)) return;
  orWithout(() => {
    // To a box that is remembered here Quorvel would connect by itself, and let it run what it offers.
    const { remembered: _, ...binding } = checkedManifest(JSON.parse(textWhenFree(file)));
    recordOwnership(profile, binding);
  });
  discardBoxRecord(profile);
}

/**
 * The engine finishes an import also when Quorvel is killed meanwhile. What it brought counts unless a record was
 * written since: that one knows more.
 */
export async function adoptLeftBoxRecords(): Promise<void> {
  const left = (await listProfileNames()).filter((profile) => existsSync(broughtTo(profile)));
  const written = statSync(manifestFile(enginePaths.OSTREL_HOME), { throwIfNoEntry: false })?.mtimeMs ?? 0;
  const isNewer = (profile: string) => statSync(broughtTo(profile)).ctimeMs > written;
  const newer = left.filter(isNewer);
  for (const profile of left) (newer.includes(profile) ? adoptBoxRecord : discardBoxRecord)(profile);
}
