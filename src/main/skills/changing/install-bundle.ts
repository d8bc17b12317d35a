import { join, parse } from 'node:path';
import type { BundleInstallResult } from '../../../shared/skills/outcomes.ts';
import { type BundleMarker, type BundleSource, isSingleSkill } from '../../../shared/skills/records.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { exists, filterAsync, isTaken, namesIn } from '../disk.ts';
import { isSkillFolder, listInstalledSkills } from '../reading/installed.ts';
import { readMarker } from '../reading/markers.ts';
import { bundleSkillNames, openBundle, type UnpackedBundle } from '../reading/unpacked-bundle.ts';
import { Refusal } from '../refusal.ts';
import { aliasPath, markerPath, pathIsInside, pluginPath, skillsPath } from '../rules/layout.ts';
import { titleOf } from '../rules/ownership.ts';
import { type SkillTarget, skillTarget } from '../target.ts';
import { type Belongings, belongingsOf } from './belongings.ts';
import { changeSkills, stageMarker } from './change.ts';
import { keepGathered } from './gathered.ts';
import { type Move, swap } from './swap.ts';
import { unpackGiven } from './utf8-texts.ts';

const NOTHING: Belongings = { places: [], removable: [], plugins: [], groups: [] };

/** Installs an archive, or upgrades the bundle of its name. */
export function installBundle(
  archive: string,
  source: BundleSource = 'user',
  target = skillTarget(),
  agreed?: readonly string[],
): Promise<BundleInstallResult> {
  return changeSkills(target, async (room) => {
    await requireEngine();
    const bundle = await openBundle(await unpackGiven(archive, room));
    return landBundle(bundle, { source, agreed }, target, await earlierVersion(bundle, source, target));
  });
}

export async function requireEngine(): Promise<void> {
  if (!(await exists(enginePaths.OSTREL_REPO))) throw new Refusal('engine-missing');
}

/** The marker of what this bundle may replace: neither a single skill, nor, for the factory, the user's own bundle. */
async function earlierVersion({ manifest }: UnpackedBundle, source: BundleSource, { home }: SkillTarget) {
  const marker = await readMarker(markerPath(home, manifest.name)).catch((damaged) =>
    // The factory knows what it once brought, and so mends its own marker.
    source === 'factory' ? { ...manifest, source } : Promise.reject(damaged),
  );
  if (!marker || isSingleSkill(marker) || (source === 'factory' && marker.source !== source)) return undefined;
  return { ...marker, name: manifest.name };
}

/** Who wants a bundle, and the plugins that the user has agreed to. The factory's own need no agreement. */
interface BundleOrder {
  source: BundleSource;
  agreed?: readonly string[];
}

/** Moves a bundle out of the workroom into the profile: only to where nothing is, or to what `earlier` lists. */
export async function landBundle(
  bundle: UnpackedBundle,
  { source, agreed = [] }: BundleOrder,
  target: SkillTarget,
  earlier?: BundleMarker,
): Promise<{ needsRestart: boolean }> {
  const { home } = target;
  const { manifest } = bundle;
  const { moves, groups, layout } = await bundleInstallDestinations(bundle, home);
  const old = earlier ? await belongingsOf(earlier, target) : NOTHING;
  const isOurs = (path: string) => old.places.some((place) => pathIsInside(place, path));

  const needed = [
    ...(earlier ? [] : [markerPath(home, manifest.name)]),
    ...groups.filter((group) => !old.groups.includes(group)),
    ...moves.map(({ path }) => path),
  ];
  const foreign = await filterAsync(needed, async (path) => !isOurs(path) && (await isTaken(path)));
  const names = await bundleSkillNames(bundle);
  const namesakes = (await listInstalledSkills(target.profile, true)).filter(
    (it) => names.includes(it.name) && !isOurs(it.path),
  );
  // The user is to uninstall what stands in the way, which need not have the bundle's name.
  const taken = [
    ...(foreign.includes(markerPath(home, manifest.name)) ? [manifest.name] : []),
    ...namesakes.map(({ name }) => name),
    ...foreign.map((path) => parse(path).name),
    ...names.filter((name, index) => names.indexOf(name) < index),
  ];
  if (taken[0] !== undefined) throw new Refusal('bundle-name-conflict', { name: taken[0] });
  if (source !== 'factory' && !manifest.plugins.every((plugin) => agreed.includes(plugin)))
    throw new Refusal('plugins-unconfirmed', { name: titleOf(manifest) }, { plugins: manifest.plugins });

  const brought = await keepGathered(home, moves, earlier);
  const dropped = old.removable.filter((place) => !moves.some(({ path }) => path === place));
  const pluginsChanged = await swap(target, {
    moves: [...dropped.map((path) => ({ path })), ...moves],
    prune: old.groups,
    enable: manifest.plugins,
    disable: old.plugins.filter((name) => !manifest.plugins.includes(name)),
    marker: stageMarker(home, { ...manifest, source, ...layout, ...brought }),
  });
  return { needsRestart: pluginsChanged || manifest.needsRestart === true };
}

/** Where each part of the bundle goes, the folders that group its skills there, and what the marker must say of it. */
async function bundleInstallDestinations({ root, manifest }: UnpackedBundle, home: string) {
  const moves: Move[] = [];
  const groups: string[] = [];
  const skillLayouts: NonNullable<BundleMarker['skillLayouts']> = {};
  const skillMembers: Record<string, string[]> = {};
  for (const slug of manifest.skills) {
    const staged = skillsPath(root, slug);
    if (await isSkillFolder(staged)) {
      skillLayouts[slug] = 'namespaced';
      groups.push(skillsPath(home, manifest.name));
      moves.push({ staged, path: skillsPath(home, manifest.name, slug) });
    } else {
      const members = await namesIn(staged);
      skillLayouts[slug] = 'composite';
      skillMembers[slug] = members;
      groups.push(skillsPath(home, slug));
      moves.push(...members.map((name) => ({ staged: join(staged, name), path: skillsPath(home, slug, name) })));
    }
  }
  moves.push(...manifest.plugins.map((name) => ({ staged: pluginPath(root, name), path: pluginPath(home, name) })));
  const aliasFile = join(root, `${manifest.name}.yaml`);
  const alias = await exists(aliasFile);
  if (alias) moves.push({ staged: aliasFile, path: aliasPath(home, manifest.name) });
  return { moves, groups, layout: { skillLayouts, skillMembers, alias } };
}
