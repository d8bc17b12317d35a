import { basename, join } from 'node:path';
import { ifText, textsOf } from '../../../shared/record.ts';
import type { BundleDetail, BundleMarker } from '../../../shared/skills/records.ts';
import { headIfAny } from '../disk.ts';
import { readFrontmatter, yamlFields } from '../rules/front-matter.ts';
import { markerPath, pathIsInside, pluginPath, SKILL_FILE } from '../rules/layout.ts';
import { isSlug } from '../rules/manifest.ts';
import type { SkillTarget } from '../target.ts';
import { isSkillFolder, subSkills } from './installed.ts';
import { installedBundleSkillPath, readMarker, skillPlaces } from './markers.ts';

/** What an installed bundle holds, by its files as they are now. */
export async function getBundleDetail(name: string, { home }: SkillTarget): Promise<BundleDetail | null> {
  try {
    const marker = isSlug(name) && (await readMarker(markerPath(home, name)));
    if (!marker) return null;
    const { displayName, publisher, description, version, source } = marker;
    const skills = (await Promise.all(textsOf(marker.skills).map((slug) => skillsOf(marker, slug, home)))).flat();
    const plugins = await Promise.all(textsOf(marker.plugins).map((plugin) => pluginOf(plugin, home)));
    return { name: marker.name, displayName, publisher, description, version, source, skills, plugins };
  } catch {
    // The page then shows what the bundle's card knows.
    return null;
  }
}

async function skillsOf(marker: BundleMarker, slug: string, home: string): Promise<BundleDetail['skills']> {
  const folder = await installedBundleSkillPath(marker, slug, home);
  if (folder && (await isSkillFolder(folder))) return [await skillOf(slug, folder)];
  const places = await skillPlaces(marker, slug, home);
  const inside = folder ? (await subSkills(folder).catch(() => [])).map((name) => join(folder, name)) : [];
  const members = inside.filter((path) => places.some((place) => pathIsInside(place, path)));
  if (members.length === 0) return [{ slug, name: slug, description: '' }];
  return Promise.all(members.map((path) => skillOf(`${slug}/${basename(path)}`, path)));
}

async function skillOf(slug: string, folder: string) {
  const fields = readFrontmatter((await headIfAny(join(folder, SKILL_FILE))) ?? '') ?? {};
  const name = ifText(fields.display_name) || ifText(fields.name) || basename(folder);
  return { slug, name, description: ifText(fields.description) ?? '' };
}

async function pluginOf(name: string, home: string) {
  const settings = isSlug(name) ? await headIfAny(join(pluginPath(home, name), 'plugin.yaml')) : undefined;
  return { name, description: ifText(yamlFields(settings ?? '')?.description) };
}
