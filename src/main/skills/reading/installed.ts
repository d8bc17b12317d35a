import { readdir, realpath, stat } from 'node:fs/promises';
import { join, relative, resolve } from 'node:path';
import type { InstalledSkill, ShippedSkill } from '../../../shared/skills/records.ts';
import { enginePaths, isValidNamedProfileName, profileHome } from '../../profile-paths/index.ts';
import { exists, filterAsync, headOf, ifAbsent, listSubdirs } from '../disk.ts';
import { parseSkillFrontmatter } from '../rules/front-matter.ts';
import { pathIsInside, SKILL_FILE, skillsPath } from '../rules/layout.ts';

const HEAD_CHARACTERS = 4000;
const MOST_SHOWN_BYTES = 512 << 10;

export const isSkillFolder = (folder: string) => exists(join(folder, SKILL_FILE));

/** The skills in a folder that is only their group. */
export const subSkills = async (folder: string) =>
  filterAsync(await listSubdirs(folder), (name) => isSkillFolder(join(folder, name)));

/** `strict` is for whoever decides by the list: it fails rather than show a part. */
export async function listInstalledSkills(profile?: string, strict = false): Promise<InstalledSkill[]> {
  return listSkills(skillsPath(profileHome(profile)), strict);
}

export async function listBundledSkills(): Promise<ShippedSkill[]> {
  const skills = await listSkills(skillsPath(enginePaths.OSTREL_REPO), false);
  return skills.map(({ name, description, category }) => ({
    name,
    description,
    category,
    source: 'bundled',
    installed: false,
  }));
}

async function listSkills(root: string, strict: boolean): Promise<InstalledSkill[]> {
  const skills: InstalledSkill[] = [];
  try {
    for (const category of await foldersIn(root)) {
      for (const folder of await foldersIn(join(root, category))) {
        const path = join(root, category, folder);
        if (!(await isSkillFolder(path))) continue;
        const head = await listedHeadOf(join(path, SKILL_FILE)).catch((error) => (strict ? Promise.reject(error) : ''));
        const facts = parseSkillFrontmatter(head);
        skills.push({ ...facts, name: facts.name || folder, category, path });
      }
    }
  } catch (error) {
    if (strict) throw error;
  }
  return skills.sort((one, other) => one.category.localeCompare(other.category) || one.name.localeCompare(other.name));
}

/** Links are followed, as the engine follows them. */
async function foldersIn(folder: string): Promise<string[]> {
  if (!(await exists(folder))) return [];
  const isFolder = async (name: string) => (await stat(join(folder, name)).catch(ifAbsent))?.isDirectory() === true;
  return filterAsync((await readdir(folder)).sort(), isFolder);
}

async function listedHeadOf(path: string): Promise<string> {
  return (await headOf(path, 3 * HEAD_CHARACTERS)).replace(/^\uFEFF/, '').slice(0, HEAD_CHARACTERS);
}

/** The text of a skill, as much as a page can draw; empty for every path that doesn't lead, links resolved, into a skills folder. */
export async function getSkillContent(skillPath: string): Promise<string> {
  if (typeof skillPath !== 'string' || !skillPath.trim()) return '';
  try {
    const file = await realpath(resolve(skillPath, SKILL_FILE));
    return (await isAllowedSkillFile(file)) ? await headOf(file, MOST_SHOWN_BYTES) : '';
  } catch {
    // The page isn't told which files exist.
    return '';
  }
}

const realOrResolved = (path: string) => realpath(path).catch(() => resolve(path));

async function isAllowedSkillFile(file: string): Promise<boolean> {
  for (const home of [enginePaths.OSTREL_HOME, enginePaths.OSTREL_REPO])
    if (pathIsInside(await realOrResolved(skillsPath(home)), file)) return true;
  const [profile, folder, ...rest] = relative(await realOrResolved(enginePaths.PROFILES_DIR), file).split(/[\\/]/);
  return isValidNamedProfileName(profile) && folder === 'skills' && rest.length >= 2;
}
