/*
 * Lists, reads, installs and removes the skills on an SSH host. Listing runs a Python script there
 * that sends back only the head of each `SKILL.md`, which is parsed here; changes run the engine's
 * command and judge what it printed. A revision is checked before the host is touched, so a page
 * that means another connection gets an error instead of acting on this one.
 */
import { posix } from 'node:path';
import type { skillChannels } from '../../../bridge/channels/skills.ts';
import type { Handlers } from '../../../bridge/index.ts';
import type { SkillCliResult } from '../../../shared/skills/outcomes.ts';
import type { InstalledSkill } from '../../../shared/skills/records.ts';
import { classifySkillCliOutput, parseSkillFrontmatter } from '../../skills/index.ts';
import { sshHost, sshProfile } from './current.ts';
import { profileWords, sshRunEngine, WITH_ENGINE } from './engine-command.ts';
import { sshReadFile } from './files.ts';
import type { SshLine } from './line/line.ts';

const CHANGE_MS = 120_000;

/** Lists the given folder; without one, the skills of the checkout that the engine's command lies in. */
const LIST = `${WITH_ENGINE}
import pathlib
checkouts = list(pathlib.Path(engine).resolve().parents)[:3] if engine else []
checkouts += [pathlib.Path(p).expanduser() for p in ("~/.ostrel/ostrel-agent", "~/ostrel-agent", "/opt/ostrel/ostrel-agent")]
shipped = [c / "skills" for c in checkouts if (c / "pyproject.toml").is_file()]
found = []
for root in [pathlib.Path(asked)] if asked else shipped[:1]:
    for file in sorted([*root.glob("*/SKILL.md"), *root.glob("*/*/SKILL.md")]):
        slot = file.parent.relative_to(root).parts
        if os.access(file, os.R_OK) and not any(part.startswith(".") for part in slot):
            with open(file, encoding="utf-8", errors="replace") as text:
                found.append({"path": str(file.parent), "category": "".join(slot[:-1]), "head": text.read(4000)})
print(json.dumps(found))
`;

async function listSkills(line: SshLine, folder: string | null): Promise<InstalledSkill[]> {
  // The head holds at most 4000 characters, so frontmatter that runs past them reaches the parser
  // cut off.
  const found = await line.python<{ path: string; category: string; head: string }[]>(LIST, folder);
  return found.map(({ path, category, head }) => {
    const facts = parseSkillFrontmatter(head);
    // Without a name in its frontmatter a skill takes that of its folder: `/x/skills/art/draw`
    // becomes `draw`. The path is the host's, so it is split by `posix` whatever system this
    // process runs on.
    return { ...facts, name: facts.name || posix.basename(path), category, path };
  });
}

async function change(action: 'install' | 'uninstall', name: string, profile?: string): Promise<SkillCliResult> {
  // A leading dash would make the command read the name as an option, so nothing is run.
  if (name.startsWith('-')) return { success: false, error: '' };
  const words = [...profileWords(profile), 'skills', action, name, '--yes'];
  const { ok, output, error } = await sshRunEngine(sshHost().line, words, CHANGE_MS);
  // A run that failed isn't classified: it reports its error text, or its output when that is
  // empty.
  return ok ? classifySkillCliOutput(output, error) : { success: false, error: error || output };
}

/** `skillConnection` throws unless the connection is still the one that the page means. */
export function createSshSkillHandlers(skillConnection: (revision?: string) => unknown) {
  // Hands back the line along with the list, so that a caller reads on from where the list came
  // from.
  async function installed(profile?: string) {
    const [line, home] = await sshProfile(profile);
    return { line, skills: await listSkills(line, `${home}/skills`) };
  }

  return {
    async 'list-installed-skills'(profile, revision) {
      if (revision) skillConnection(revision);
      return (await installed(profile)).skills;
    },
    async 'list-bundled-skills'(revision) {
      if (revision) skillConnection(revision);
      // Null makes the script look for a checkout itself; if it finds none, the list is empty.
      const shipped = await listSkills(sshHost().line, null);
      return shipped.map(({ name, description, category }) => ({
        name,
        description,
        category,
        source: 'bundled' as const,
        installed: false as const,
      }));
    },
    async 'get-skill-content'(path, revision, profile) {
      skillConnection(revision);
      const { line, skills } = await installed(profile);
      // The path comes from the page, so a file is read only if the listing just made holds
      // exactly this folder. An unknown path and a missing file both give empty text.
      return (skills.some((skill) => skill.path === path) && (await sshReadFile(line, `${path}/SKILL.md`))) || '';
    },
    'install-skill'(identifier, profile, revision) {
      skillConnection(revision);
      return change('install', identifier, profile);
    },
    'uninstall-skill'(name, profile, revision) {
      skillConnection(revision);
      return change('uninstall', name, profile);
    },
  } satisfies Handlers<typeof skillChannels>;
}
