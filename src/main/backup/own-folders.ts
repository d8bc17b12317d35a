import { lstatSync, realpathSync } from 'node:fs';
import { profileExists, profileHome } from '../profile-paths/index.ts';

/** The profiles that exist, without those whose folder is a link to another one's: they are the same agent twice. */
export function ownFolders(profiles: readonly string[]): string[] {
  const present = profiles.filter(profileExists);
  const isLink = (profile: string) => Number(lstatSync(profileHome(profile)).isSymbolicLink());
  const owners = new Map<string, string>();
  for (const profile of present.toSorted((one, other) => isLink(one) - isLink(other))) {
    const folder = realpathSync(profileHome(profile));
    if (!owners.has(folder)) owners.set(folder, profile);
  }
  return present.filter((profile) => owners.get(realpathSync(profileHome(profile))) === profile);
}
