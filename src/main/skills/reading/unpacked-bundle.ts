/** A bundle that lies unpacked, before anything of it reaches a profile. */
import { join } from 'node:path';
import { ifText } from '../../../shared/record.ts';
import type { BundleProblem, BundleValidation } from '../../../shared/skills/outcomes.ts';
import type { BundleManifest } from '../../../shared/skills/records.ts';
import { unsafeArchivePath } from '../../archives/index.ts';
import { exists, headIfAny, listSubdirs, namesIn } from '../disk.ts';
import { Refusal } from '../refusal.ts';
import { readFrontmatter } from '../rules/front-matter.ts';
import { MANIFEST_FILE, pluginPath, SKILL_FILE, skillsPath } from '../rules/layout.ts';
import {
  checkManifestConsistency,
  checkOneSkillMd,
  checkPlugin,
  checkTopLevel,
  parseManifest,
} from '../rules/manifest.ts';
import { isSkillFolder, subSkills } from './installed.ts';

const MOST_CODE_BYTES = 16 << 20;

export interface UnpackedBundle {
  root: string;
  manifest: BundleManifest;
}

/** One that can't be read counts as none. */
export const manifestIn = async (root: string) =>
  parseManifest(await headIfAny(join(root, MANIFEST_FILE)).catch(() => undefined));

/** Every problem, level by level: the top folder, the manifest, the skills, the plugins. */
export async function validateBundle(root: string): Promise<BundleValidation> {
  const errors = checkTopLevel(await namesIn(root));
  const manifest = await manifestIn(root);
  if (!manifest) return { ok: false, errors: [...errors, { code: 'no-manifest' }] };
  const folders = { skills: await listSubdirs(skillsPath(root)), plugins: await listSubdirs(join(root, 'plugins')) };
  const levels = [errors, checkManifestConsistency(manifest, folders)];
  for (const slug of new Set(manifest.skills)) levels.push(await checkSkill(root, slug));
  for (const name of new Set(manifest.plugins)) {
    // A declared name must not lead the reading out of the bundle.
    const read = (file: string, bytes?: number) =>
      unsafeArchivePath(name) ? undefined : headIfAny(join(pluginPath(root, name), file), bytes);
    levels.push(checkPlugin(name, await read('plugin.yaml'), await read('__init__.py', MOST_CODE_BYTES)));
  }
  return { ok: levels.flat().length === 0, errors: levels.flat() };
}

async function checkSkill(root: string, slug: string): Promise<BundleProblem[]> {
  if (unsafeArchivePath(slug) || !(await exists(skillsPath(root, slug))))
    return [{ code: 'no-skill-folder', name: slug }];
  const files = await skillFiles(root, slug);
  if (files.length === 0) return [{ code: 'no-skill-file', name: slug }];
  return files.flatMap(({ label, text }) => checkOneSkillMd(label, text));
}

/** The `SKILL.md` of a declared skill, or those of its members. */
async function skillFiles(root: string, slug: string): Promise<{ label: string; text: string }[]> {
  const folder = skillsPath(root, slug);
  const labels = (await isSkillFolder(folder)) ? [slug] : (await subSkills(folder)).map((name) => `${slug}/${name}`);
  const files = [];
  for (const label of labels) files.push({ label, text: (await headIfAny(skillsPath(root, label, SKILL_FILE))) ?? '' });
  return files;
}

/** Refuses a folder that is no sound bundle. */
export async function openBundle(root: string): Promise<UnpackedBundle> {
  const [{ ok, errors }, manifest] = [await validateBundle(root), await manifestIn(root)];
  if (!ok || !manifest) throw new Refusal('bundle-invalid', undefined, { problems: errors });
  return {
    root,
    manifest: { ...manifest, skills: [...new Set(manifest.skills)], plugins: [...new Set(manifest.plugins)] },
  };
}

/** The names by which its skills will be called. */
export async function bundleSkillNames({ root, manifest }: UnpackedBundle): Promise<string[]> {
  const names: string[] = [];
  for (const slug of manifest.skills)
    for (const { text } of await skillFiles(root, slug)) names.push(ifText(readFrontmatter(text)?.name) ?? slug);
  return names;
}
