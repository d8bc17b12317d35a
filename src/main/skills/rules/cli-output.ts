import type { SkillCliResult } from '../../../shared/skills/outcomes.ts';

/** The engine's `skills` commands may end normally although they did nothing; only their words tell. */
export function classifySkillCliOutput(stdout: string, stderr = ''): SkillCliResult {
  const output = `${stdout}\n${stderr}`;
  if (!/\bNo exact match for\b|\bNo skill named\b|^Error:/m.test(output)) return { success: true };
  const lines = output.split('\n').map((line) => line.trim());
  const telling = lines.filter((line) => line && !/^Resolving '.*'\.\.\.$/.test(line));
  return { success: false, error: telling.join('\n') || output.trim() };
}
