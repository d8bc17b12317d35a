/** A profile's skills and bundles. `rules` touch no file, `reading` changes none, and `changing` goes one at a time. */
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
