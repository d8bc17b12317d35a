import { join } from 'node:path';
import { isRecord, textsOf } from '../../../shared/record.ts';
import type { BundleMarker } from '../../../shared/skills/records.ts';
import { exists, namesIn, textOf } from '../disk.ts';
import { Refusal } from '../refusal.ts';
import { BUNDLES_DIR, IMPORTED, skillsPath } from '../rules/layout.ts';
import { isSlug } from '../rules/manifest.ts';
import type { Claim } from '../rules/ownership.ts';
import type { SkillTarget } from '../target.ts';
import { isSkillFolder, subSkills } from './installed.ts';

/** Nothing when there is none; refuses, naming the file, when it can't be understood. */
export async function readMarker(file: string): Promise<BundleMarker | undefined> {
  try {
    const text = await textOf(file);
    if (text === undefined) return undefined;
    const marker = JSON.parse(text);
    if (isRecord(marker) && typeof marker.name === 'string') return marker as unknown as BundleMarker;
  } catch {
    // Refused below, like any other text that is no marker.
  }
  throw new Refusal('marker-damaged', { file });
}

/** A damaged marker is left out, unless the list must be whole. */
export async function listInstalledBundles({ home }: SkillTarget, strict = false): Promise<BundleMarker[]> {
  const passOver = (error: unknown) => (strict ? Promise.reject(error) : undefined);
  const folder = join(home, BUNDLES_DIR);
  const names = ((await namesIn(folder).catch(passOver)) ?? []).filter((name) => name.endsWith('.json'));
  const markers = await Promise.all(names.map((name) => readMarker(join(folder, name)).catch(passOver)));
  return markers.filter((marker) => marker !== undefined);
}

/** The folder of one of a marker's skills; nothing when it is gone. Refuses rather than guess. */
export async function installedBundleSkillPath(
  marker: BundleMarker,
  slug: string,
  home: string,
): Promise<string | undefined> {
  if (!isSlug(slug)) throw new Refusal('skill-name-invalid');
  if (marker.source === 'imported-skill') return skillsPath(home, IMPORTED, slug);
  const [namespaced, composite] = [skillsPath(home, marker.name, slug), skillsPath(home, slug)];
  if (marker.skillLayouts) {
    if (marker.skillLayouts[slug] === 'namespaced') return namespaced;
    if (marker.skillLayouts[slug] === 'composite') return composite;
    throw new Refusal('marker-layout-unknown');
  }
  if (await exists(namespaced)) return namespaced;
  if (!(await exists(composite))) return undefined;
  if (!(await isSkillFolder(composite)) && (await subSkills(composite)).length > 0) return composite;
  throw new Refusal('marker-place-unknown');
}

/** What the bundle brought for this slug: the skill's folder, or the members of a composite one. */
export async function skillPlaces(marker: BundleMarker, slug: string, home: string): Promise<string[]> {
  const folder = await installedBundleSkillPath(marker, slug, home);
  if (!folder) return [];
  const members = marker.skillMembers?.[slug];
  if (!Array.isArray(members)) return [folder];
  return textsOf(members).flatMap((name) => (/^\.{0,2}$|[\\/]/.test(name) ? [] : [join(folder, name)]));
}

const countsForOwnership = ({ name, version, skills, plugins }: BundleMarker) =>
  isSlug(name) && typeof version === 'string' && Array.isArray(skills) && Array.isArray(plugins);

/** Which bundle says that it owns what. A skill whose place is in doubt is nobody's. */
export async function readClaims(target: SkillTarget, strict: boolean): Promise<Claim[]> {
  const markers = (await listInstalledBundles(target, strict)).filter(countsForOwnership);
  return Promise.all(
    markers.map(async (marker) => {
      const places = marker.skills.map((slug) => skillPlaces(marker, slug, target.home).catch(() => []));
      return { marker, places: (await Promise.all(places)).flat() };
    }),
  );
}
