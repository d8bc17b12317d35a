import { basename } from 'node:path';
import type { BundleMarker, InstalledSkill, SkillSourceKind } from '../../../shared/skills/records.ts';
import { IMPORTED, importedMarkerName, pathIsInside, skillsPath } from './layout.ts';

/** A marker, and the files and folders of its skills. */
export interface Claim {
  marker: BundleMarker;
  places: string[];
}

export const skillBundleOwners = (path: string, claims: Claim[]): BundleMarker[] =>
  claims.filter(({ places }) => places.some((place) => pathIsInside(place, path))).map(({ marker }) => marker);

/** Nothing for a skill that several bundles claim: none of them may decide about it. */
export function findSkillBundleOwner(path: string, claims: Claim[]): BundleMarker | undefined {
  const owners = skillBundleOwners(path, claims);
  return owners.length === 1 ? owners[0] : undefined;
}

const KINDS = new Map<string, SkillSourceKind>([
  ['plaza-skill', 'plaza'],
  ['imported-skill', 'imported'],
  ['factory', 'builtin'],
  ['user', 'local'],
]);

export const sourceKindOf = (owner: BundleMarker): SkillSourceKind => KINDS.get(owner.source) ?? 'bundle';

export const titleOf = ({ displayName, name }: Pick<BundleMarker, 'displayName' | 'name'>) => displayName || name;

/**
 * Whether the marker is the one that the marketplace or the import wrote for this very skill. Its folder tells, not the name
 * in its text: that may be a heading, or have been edited since.
 */
export function isOwnMarker(marker: BundleMarker, { path }: InstalledSkill, home: string): boolean {
  const name = basename(path);
  if (marker.source === 'plaza-skill') return marker.name === name && path === skillsPath(home, name, name);
  const isImported = marker.source === 'imported-skill' && marker.name === importedMarkerName(name);
  return isImported && path === skillsPath(home, IMPORTED, name);
}
