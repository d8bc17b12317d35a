/**
 * A profile's skills and bundles. `rules` touch no file, `reading` changes none, and `changing` goes one at a time.
 *
 * - A change is made in a workroom and swapped in under a journal, the marker last; a failure or a kill undoes it.
 * - Only what a marker lists is replaced or removed. An update keeps what was put into a skill's folder.
 * - A plugin is a program: whoever brings one, except the factory, names those that the user has agreed to.
 */
export { undoInterruptedSkillChanges } from './changing/change.ts';
export { shouldSeedBundled, writeBundledMarker } from './changing/factory.ts';
export { importLocalSkill } from './changing/import.ts';
export { installBundle } from './changing/install-bundle.ts';
export { createSkillHandlers } from './handlers.ts';
export { listInstalledSkills } from './reading/installed.ts';
export { listInstalledBundles } from './reading/markers.ts';
export { classifySkillCliOutput } from './rules/cli-output.ts';
export { parseSkillFrontmatter } from './rules/front-matter.ts';
export { type SkillTarget, skillTarget } from './target.ts';
