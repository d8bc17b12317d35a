import type { SkillCliResult } from '../../../shared/skills/outcomes.ts';
import { profileArgs, runEngineCommand } from '../../engine-files/index.ts';
import { classifySkillCliOutput } from '../rules/cli-output.ts';
import { skillTarget } from '../target.ts';
import { inTurn } from './change.ts';

const DOWNLOAD_LIMIT_MS = 180_000;

/** Lets the engine fetch a skill from its own sources. Such a skill has no marker: it counts as the user's. */
export async function installSkill(identifier: string, profile?: string): Promise<SkillCliResult> {
  // The command line would take it for an option.
  if (identifier.startsWith('-')) return { success: false, error: 'skill-name-invalid' };
  const target = skillTarget(profile);
  const words = [...profileArgs(target.profile), 'skills', 'install', identifier, '--yes'];
  const { ok, output, error } = await inTurn(target, () => runEngineCommand(words, { timeoutMs: DOWNLOAD_LIMIT_MS }));
  return ok ? classifySkillCliOutput(output) : { success: false, error };
}
