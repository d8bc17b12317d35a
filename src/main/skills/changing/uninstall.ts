/*
 * Takes bundles and single skills out of a profile. A skill is traced from its name to the marker
 * that claims it, and then goes the same way as a bundle. That way asks `belongingsOf` what may be
 * removed and leaves the moving to `swap`.
 */
import type { BundleInstallResult } from '../../../shared/skills/outcomes.ts';
import { isSingleSkill } from '../../../shared/skills/records.ts';
import { listInstalledSkills } from '../reading/installed.ts';
import { readClaims, readMarker } from '../reading/markers.ts';
import { Refusal } from '../refusal.ts';
import { markerPath } from '../rules/layout.ts';
import { isSlug } from '../rules/manifest.ts';
import { findSkillBundleOwner, isOwnMarker, titleOf } from '../rules/ownership.ts';
import type { SkillTarget } from '../target.ts';
import { belongingsOf } from './belongings.ts';
import { changeSkills } from './change.ts';
import { swap } from './swap.ts';

/** Removes what the bundle brought, and what its user put into the skills' folders. */
export function uninstallBundle(name: string, target: SkillTarget): Promise<BundleInstallResult> {
  return changeSkills(target, () => removeBundle(name, target));
}

/** Removes a skill that the marketplace or the import installed on its own; every other one is refused. */
export function uninstallCatalogSkill(name: string, target: SkillTarget): Promise<BundleInstallResult> {
  return changeSkills(target, async () => {
    // Two installed skills of one name are refused as well, since the name alone can't tell which
    // is meant.
    const [skill, another] = (await listInstalledSkills(target.profile, true)).filter((it) => it.name === name);
    if (!skill || another) throw new Refusal('uninstall-not-unique');
    const owner = findSkillBundleOwner(skill.path, await readClaims(target, false));
    if (owner && !isSingleSkill(owner)) throw new Refusal('uninstall-in-bundle', { name: titleOf(owner) });
    if (!owner || !isOwnMarker(owner, skill, target.home)) throw new Refusal('uninstall-not-owned');
    // The marker's name, which need not be the skill's.
    return removeBundle(owner.name, target);
  });
}

async function removeBundle(name: string, target: SkillTarget): Promise<{ needsRestart: boolean }> {
  // The name becomes part of a path, so it is checked before one is made.
  if (!isSlug(name)) throw new Refusal('bundle-name-invalid');
  const path = markerPath(target.home, name);
  const marker = await readMarker(path);
  if (!marker) throw new Refusal('bundle-not-installed');
  const { removable, plugins, groups } = await belongingsOf({ ...marker, name }, target);
  const moves = removable.map((place) => ({ path: place }));
  // Without `staged`, a move only takes away. The marker goes last, and a restart is needed only
  // if a plugin was still listed as enabled.
  return { needsRestart: await swap(target, { moves, prune: groups, disable: plugins, marker: { path } }) };
}
