import { posix } from 'node:path';
import type { skillChannels } from '../../../../bridge/channels/skills.ts';
import type { Handlers } from '../../../../bridge/index.ts';
import type { SkillCliResult } from '../../../../shared/skills/outcomes.ts';
import type { InstalledSkill } from '../../../../shared/skills/records.ts';
import { profileArgs } from '../../../engine-files/index.ts';
import { classifySkillCliOutput, parseSkillFrontmatter } from '../../../skills/index.ts';
import { sshHost } from '../current.ts';
import { sshRunEngine } from '../engine-command.ts';
import { sshReadFile } from '../files.ts';
import type { SshLine } from '../line/line.ts';
import { SKILLS_IN, WITH_CHECKOUT } from './checkout.ts';
import { farProfile } from './far-profile.ts';

const CHANGE_MS = 120_000;
/** Before a skill's path, so that nobody takes it for one of this machine. */
const REMOTE_PREFIX = 'REMOTE:';

/** Lists the given folder; without one, the skills that the engine ships. */
const LIST = `${WITH_CHECKOUT}${SKILLS_IN}
def head(skill):
    try:
        with open(skill / "SKILL.md", encoding="utf-8", errors="replace") as file:
            return file.read(4000)
    except OSError:
        return ""

root = Path(asked) if asked else checkout and checkout / "skills"
print(json.dumps([{"path": str(skill), "category": "" if skill.parent == root else skill.parent.name, "head": head(skill)}
                  for skill in (skills_in(root) if root else [])]))
`;

/** By the names of their folders, which is what the engine's commands take. */
async function listSkills(line: SshLine, folder: string | null): Promise<InstalledSkill[]> {
  const found = await line.python<{ path: string; category: string; head: string }[]>(LIST, folder);
  return found.map(({ path, category, head }) => ({
    ...parseSkillFrontmatter(head),
    name: posix.basename(path),
    category,
    path: REMOTE_PREFIX + path,
  }));
}

async function change(action: 'install' | 'uninstall', name: string, profile?: string): Promise<SkillCliResult> {
  // The command line would take it for an option.
  if (name.startsWith('-')) return { success: false, error: 'skill-name-invalid' };
  const words = [...profileArgs(profile), 'skills', action, name, '--yes'];
  try {
    const { ok, output, error } = await sshRunEngine(sshHost().line, words, CHANGE_MS);
    return ok ? classifySkillCliOutput(output, error) : { success: false, error: (error || output).trim() };
  } catch (error) {
    return { success: false, error: (error as Error).message };
  }
}

/** `skillConnection` throws unless the connection is still the one that the page means. */
export const createSshSkillHandlers = (skillConnection: (revision?: string) => unknown) =>
  ({
    async 'list-installed-skills'(profile, revision) {
      if (revision) skillConnection(revision);
      const { line, home } = await farProfile(profile);
      return listSkills(line, `${home}/skills`);
    },
    async 'list-bundled-skills'(revision) {
      if (revision) skillConnection(revision);
      return (await listSkills(sshHost().line, null)).map(({ name, description, category }) => ({
        name,
        description,
        category,
        source: 'bundled' as const,
        installed: false as const,
      }));
    },
    async 'get-skill-content'(path, revision, profile) {
      skillConnection(revision);
      const { line, home } = await farProfile(profile);
      const folder = path.startsWith(REMOTE_PREFIX) ? posix.normalize(path.slice(REMOTE_PREFIX.length)) : '';
      if (!folder.startsWith(`${home}/skills/`)) throw new Error('skill-environment-changed');
      return (await sshReadFile(line, `${folder}/SKILL.md`)) ?? '';
    },
    'install-skill'(identifier, profile, revision) {
      skillConnection(revision);
      return change('install', identifier, profile);
    },
    'uninstall-skill'(name, profile, revision) {
      skillConnection(revision);
      return change('uninstall', name, profile);
    },
  }) satisfies Handlers<typeof skillChannels>;
