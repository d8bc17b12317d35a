import { writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { textsOf } from '../../../shared/record.ts';
import type { BundleInstallResult } from '../../../shared/skills/outcomes.ts';
import type { PlazaCatalog, PlazaEntry } from '../../../shared/skills/records.ts';
import { extractToTemp } from '../../archives/index.ts';
import { changeSkills, inTurn, stageMarker } from '../changing/change.ts';
import { keepGathered } from '../changing/gathered.ts';
import { landBundle, requireEngine } from '../changing/install-bundle.ts';
import { swap } from '../changing/swap.ts';
import { isTaken, namesIn } from '../disk.ts';
import { isSkillFolder, listInstalledSkills } from '../reading/installed.ts';
import { readClaims } from '../reading/markers.ts';
import { openBundle } from '../reading/unpacked-bundle.ts';
import { failed, Refusal } from '../refusal.ts';
import { markerPath, pathIsInside, skillsPath } from '../rules/layout.ts';
import { isSlug } from '../rules/manifest.ts';
import { mergeInstalled, type PlazaPlan, plazaInstalledTarget } from '../rules/plaza.ts';
import type { SkillTarget } from '../target.ts';
import { downloadEntry, fetchCatalog } from './mirrors.ts';

/** What the marketplace offers, each entry with what installing it would mean for this profile. */
export async function plazaCatalog(target: SkillTarget, bases: string[]): Promise<PlazaCatalog> {
  const entries = await fetchCatalog(bases);
  if (!entries) return { items: [], error: 'plaza-unreachable' };
  return inTurn(target, async () => {
    const planFor = await planner(target);
    return { items: await Promise.all(entries.map(async (entry) => mergeInstalled(entry, await planFor(entry)))) };
  });
}

/** Installs the entry, or updates the skill that came from it. */
export async function installFromPlaza(
  entry: PlazaEntry,
  target: SkillTarget,
  bases: string[],
  agreed?: readonly string[],
): Promise<BundleInstallResult> {
  async function plan() {
    const planned = await (await planner(target))(entry);
    if (planned.kind === 'blocked') throw new Refusal('plaza-blocked');
    return planned;
  }
  let bytes: Buffer;
  try {
    await inTurn(target, plan);
    bytes = await downloadEntry(entry, bases);
  } catch (error) {
    return failed(error);
  }
  return changeSkills(target, async (room) => {
    const planned = await plan(); // other changes had their turn during the download
    const archive = join(room, 'package.tar.gz');
    await writeFile(archive, bytes);
    const bundle = await openBundle(await extractToTemp(archive, room));
    if (bundle.manifest.name !== entry.name) throw new Refusal('plaza-other-bundle', { name: bundle.manifest.name });
    const staged = skillsPath(bundle.root, entry.name);
    if (!(await isSkillFolder(staged))) throw new Refusal('plaza-skill-missing');
    if (planned.kind === 'update') {
      const { skill, owner } = planned;
      const moves = [{ staged, path: skill.path }];
      const others = textsOf(owner.files).filter((file) => !pathIsInside(skill.path, join(target.home, file)));
      const brought = await keepGathered(target.home, moves, owner);
      const files = [...others, ...brought.files];
      const marker = stageMarker(target.home, { ...owner, files, digests: { ...owner.digests, ...brought.digests } });
      return { needsRestart: await swap(target, { moves, marker }) };
    }
    await requireEngine();
    return landBundle(bundle, { source: 'plaza-skill', agreed }, target, planned.leftover);
  });
}

/** Reads the profile once, for any number of entries. */
async function planner(target: SkillTarget): Promise<(entry: PlazaEntry) => Promise<PlazaPlan>> {
  const { home } = target;
  const [installed, claims] = [await listInstalledSkills(target.profile, true), await readClaims(target, true)];
  // The disk is asked only about the few names that something there may have, in whatever case.
  const present = [...(await namesIn(skillsPath(home))), ...(await namesIn(dirname(markerPath(home, 'any'))))];
  const names = new Set(present.map((name) => name.replace(/\.json$/i, '').toLowerCase()));
  return async (entry) => {
    const earlier = plazaInstalledTarget(entry, home, installed, claims);
    if (earlier) return { kind: 'update', ...earlier };
    if (!isSlug(entry.name) || installed.some(({ name }) => name === entry.name)) return { kind: 'blocked' };
    if (!names.has(entry.name)) return { kind: 'install' };
    const leftover = claims.find(({ marker }) => marker.name === entry.name && marker.source === 'plaza-skill')?.marker;
    if (leftover && !(await isTaken(skillsPath(home, entry.name, entry.name)))) return { kind: 'install', leftover };
    const isInTheWay = (await isTaken(markerPath(home, entry.name))) || (await isTaken(skillsPath(home, entry.name)));
    return { kind: isInTheWay ? 'blocked' : 'install' };
  };
}
