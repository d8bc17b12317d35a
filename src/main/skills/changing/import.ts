/*
 * Brings a skill or a bundle from a path on disk into a profile. The source is copied or unpacked
 * into the workroom first, and what is examined there is what gets moved. With a manifest it takes
 * the bundles' way through `landBundle`; without one it is a single skill, which is named, checked
 * and given its marker here. Both ways end in `swap`, inside one `changeSkills` call.
 */
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { ifText } from '../../../shared/record.ts';
import type { BundleInstallResult } from '../../../shared/skills/outcomes.ts';
import { headIfAny, ifAbsent, isTaken } from '../disk.ts';
import { listSkillCatalog } from '../reading/catalog.ts';
import { readMarker } from '../reading/markers.ts';
import { manifestIn, openBundle } from '../reading/unpacked-bundle.ts';
import { Refusal } from '../refusal.ts';
import { DEFAULT_VERSION, importedFrontmatter } from '../rules/front-matter.ts';
import { IMPORTED, importedMarkerName, markerPath, SKILL_FILE, skillsPath } from '../rules/layout.ts';
import { isSlug } from '../rules/manifest.ts';
import { titleOf } from '../rules/ownership.ts';
import type { SkillTarget } from '../target.ts';
import { changeSkills, stageMarker } from './change.ts';
import { type ImportSource, takeIn } from './import-source.ts';
import { landBundle, requireEngine } from './install-bundle.ts';
import { swap } from './swap.ts';

/** Installs a skill or a bundle from the user's disk. It never replaces: a skill's taken name is "skill-name-conflict". */
export function importLocalSkill(
  path: string,
  target: SkillTarget,
  agreed?: readonly string[],
): Promise<BundleInstallResult> {
  return changeSkills(target, async (room) => {
    const source = await takeIn(path, room);
    // A single skill brings no plugins, so the engine's list stays as it is and no restart is
    // needed.
    if (!(await manifestIn(source.folder))) return { needsRestart: false, name: await importSkill(source, target) };
    const bundle = await openBundle(source.folder);
    await requireEngine();
    // Without an earlier marker passed on, `landBundle` refuses a bundle whose marker is already
    // there.
    return { ...(await landBundle(bundle, { source: 'user', agreed }, target)), name: titleOf(bundle.manifest) };
  });
}

async function importSkill(source: ImportSource, target: SkillTarget): Promise<string> {
  const { home } = target;
  const text = await headIfAny(join(source.folder, SKILL_FILE));
  if (text === undefined) throw new Refusal('import-not-skill');
  const fields = importedFrontmatter(text);
  if (!fields) throw new Refusal('import-front-matter');
  // A blank name counts as none, hence `||`. For `notes.zip` with `SKILL.md` at its top and no
  // name in it, the skill becomes `notes`.
  const name = ifText(fields.name)?.trim() || source.name;
  if (name === undefined) throw new Refusal('import-unnamed');
  if (!isSlug(name)) throw new Refusal('import-name-invalid');

  const path = skillsPath(home, IMPORTED, name);
  const namesake = (await listSkillCatalog(target)).find((skill) => skill.name === name);
  // The marker of a skill that was deleted by hand is in nobody's way: no page could remove it.
  const earlier = await readMarker(markerPath(home, importedMarkerName(name)));
  if (namesake || (await isTaken(path)) || (earlier && earlier.source !== 'imported-skill'))
    throw new Refusal('skill-name-conflict', {
      name,
      source: namesake?.sourceKind ?? 'local',
      bundle: namesake?.bundleName ?? '',
    });
  // Through a linked folder the skill would land wherever the link leads. A folder that isn't
  // there yet passes, since `swap` makes it.
  for (const folder of [skillsPath(home), skillsPath(home, IMPORTED)])
    if ((await lstat(folder).catch(ifAbsent))?.isSymbolicLink()) throw new Refusal('import-link');

  const marker = stageMarker(home, {
    name: importedMarkerName(name),
    displayName: name,
    version: ifText(fields.version) ?? DEFAULT_VERSION,
    skills: [name],
    plugins: [],
    source: 'imported-skill',
  });
  // The path was found free above, so at most an earlier import's marker is replaced here.
  await swap(target, { moves: [{ staged: source.folder, path }], marker });
  return name;
}
