import { openYaml } from '../../shared-files/index.ts';
import { check, isFilled } from '../wire/fields.ts';

const FRONT_MATTER = /^(---\r?\n)(.*?\n)(---(?=\r?\n|$).*)$/s;

function parts(skill: string) {
  const [, opening = '', yaml, rest = ''] = FRONT_MATTER.exec(skill) ?? [];
  check(yaml, 'front-matter-missing');
  return { opening, about: openYaml(yaml), rest };
}

/** The name that a `SKILL.md` gives itself. Throws without one. */
export function skillName(skill: string): string {
  const name = parts(skill).about.get('name');
  check(isFilled(name), 'skill-name-missing');
  return name.trim();
}

/** The same text under another name. */
export function renamedSkill(skill: string, name: string): string {
  const { opening, about, rest } = parts(skill);
  about.set('name', name);
  return opening + about.text() + rest;
}
