import { textsOf } from '../../../shared/record.ts';
import type { BundleMarker } from '../../../shared/skills/records.ts';
import { readClaims, skillPlaces } from '../reading/markers.ts';
import { aliasPath, pathIsInside, pluginPath, skillsPath } from '../rules/layout.ts';
import { isSlug } from '../rules/manifest.ts';
import type { SkillTarget } from '../target.ts';

export interface Belongings {
  /** All that the marker says the bundle brought. */
  places: string[];
  /** Those of them, and of its plugins, that no other marker lists too. */
  removable: string[];
  plugins: string[];
  /** The folders that only group its skills. */
  groups: string[];
}

/** Refuses when the place of one of its skills is in doubt. */
export async function belongingsOf(marker: BundleMarker, target: SkillTarget): Promise<Belongings> {
  const { home } = target;
  const { name, source } = marker;
  const slugs: string[] = Array.isArray(marker.skills) ? marker.skills : [];
  const skills = (await Promise.all(slugs.map((slug) => skillPlaces(marker, slug, home)))).flat();
  const plugins = textsOf(marker.plugins).filter(isSlug);
  const alias = marker.alias === false || source === 'imported-skill' ? [] : [aliasPath(home, name)];
  const places = [...skills, ...plugins.map((plugin) => pluginPath(home, plugin)), ...alias];

  const others = (await readClaims(target, false)).filter((claim) => claim.marker.name !== name);
  const theirPlugins = others.flatMap((claim) => claim.marker.plugins).filter(isSlug);
  const theirs = [
    ...others.flatMap((claim) => claim.places),
    ...theirPlugins.map((plugin) => pluginPath(home, plugin)),
  ];
  const isShared = (place: string) => theirs.some((other) => pathIsInside(place, other) || pathIsInside(other, place));
  const composites = slugs.filter((slug) => marker.skillLayouts?.[slug] === 'composite');
  return {
    places,
    removable: places.filter((place) => !isShared(place)),
    plugins: plugins.filter((plugin) => !theirPlugins.includes(plugin)),
    groups: source === 'imported-skill' ? [] : [name, ...composites].map((group) => skillsPath(home, group)),
  };
}
