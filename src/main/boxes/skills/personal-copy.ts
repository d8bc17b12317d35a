import { cp, mkdtemp, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { sameTree, tree } from '../../archives/index.ts';
import { readManifest } from '../../box-manifest/index.ts';
import { importLocalSkill, type SkillTarget } from '../../skills/index.ts';
import { removeScratch, textOf } from '../disk.ts';
import { check, isSkillId } from '../wire/fields.ts';
import { renamedSkill } from './front-matter.ts';
import { readState, type SharedSkillEntry, skillsFolder } from './state.ts';
import { MAX_SKILL_BYTES } from './update.ts';

interface SkillCopyOptions {
  root: string;
  target: SkillTarget;
  boxSerialNumber: string;
  current: () => boolean;
}

type SkillCopyFailure =
  'invalid-skill-copy' | 'stopped' | 'skill-not-found' | 'skill-name-conflict' | 'skill-copy-failed';

type SkillCopyResult = { ok: true } | { ok: false; code: SkillCopyFailure };

const NAME = /^[a-z0-9][a-z0-9-]{0,79}$/;

/** Makes a shared skill one of the user's own, under another name. The box never touches that one. Never throws. */
export async function copySharedSkillToPersonal(
  options: SkillCopyOptions,
  id: unknown,
  name: unknown,
): Promise<SkillCopyResult> {
  if (!isSkillId(id) || typeof name !== 'string' || !NAME.test(name)) return { ok: false, code: 'invalid-skill-copy' };
  // A changed folder, a full disk, a broken front matter: the user can do the same about all of them.
  const code = await copy(options, id, name).catch(() => 'skill-copy-failed' as const);
  return code ? { ok: false, code } : { ok: true };
}

async function copy(
  { root, target, boxSerialNumber, current }: SkillCopyOptions,
  id: string,
  name: string,
): Promise<SkillCopyFailure | undefined> {
  if (!current()) return 'stopped';
  const installed = readState(readManifest(root))?.installed ?? [];
  const skill = installed.find((it) => it.id === id && it.boxSerialNumber === boxSerialNumber);
  if (!skill) return 'skill-not-found';
  if (installed.some((it) => it.name === name)) return 'skill-name-conflict';
  // It would be imported as a bundle, with plugins and under the bundle's own names.
  check(!skill.files['quorvel-bundle.json'], 'skill-is-bundle');
  const source = join(skillsFolder(root), id);
  await checkUntouched(source, skill);

  const stage = await mkdtemp(join(root, '.intranet-personal-'));
  try {
    await cp(source, stage, { recursive: true });
    await checkUntouched(stage, skill);
    const file = join(stage, 'SKILL.md');
    await writeFile(file, renamedSkill(textOf(await readFile(file), file), name));
    if (!current()) return 'stopped';
    const imported = await importLocalSkill(stage, target);
    if (imported.success) return undefined;
    return imported.error === 'skill-name-conflict' ? imported.error : 'skill-copy-failed';
  } finally {
    await removeScratch(stage);
  }
}

async function checkUntouched(folder: string, { files }: SharedSkillEntry): Promise<void> {
  check(sameTree(await tree(folder, MAX_SKILL_BYTES), files), 'assets-changed');
}
