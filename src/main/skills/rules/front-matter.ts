import { ifText } from '../../../shared/record.ts';
import type { InstalledSkill } from '../../../shared/skills/records.ts';
import { isMapping, parseYaml } from '../../shared-files/index.ts';

export const DEFAULT_VERSION = '1.0.0';

type SkillFacts = Omit<InstalledSkill, 'category' | 'path'>;
type Fields = Record<string, unknown>;

/** The fields of a YAML text, none when it is no mapping; nothing when it is no YAML. */
export function yamlFields(text: string): Fields | undefined {
  try {
    const { value } = parseYaml(text, { repeatedKeys: true });
    return isMapping(value) ? value : {};
  } catch {
    // Somebody else's text: each caller has its own answer to a broken one.
    return undefined;
  }
}

/** What a list shows of a skill, from the beginning of its `SKILL.md`. It makes the best of a broken one. */
export function parseSkillFrontmatter(text: string): SkillFacts {
  if (!text.startsWith('---')) {
    const heading = /^#[ \t]+(.+)/m.exec(text)?.[1] ?? '';
    const sentence = text.split('\n').find((line) => line.trim() && !/^(#|---)/.test(line)) ?? '';
    return { name: heading.trim(), description: sentence.trim().slice(0, 120), version: DEFAULT_VERSION };
  }
  const end = text.indexOf('---', 3);
  const head = end < 0 ? '' : text.slice(3, end);
  const line = (key: string) => plainValue(head, key);
  const [displayName, publisher] = [line('display_name'), line('publisher') || line('author')];
  return {
    name: line('name') ?? '',
    description: ifText(yamlFields(head)?.description)?.trim() ?? '',
    version: line('version') || DEFAULT_VERSION,
    ...(displayName && { displayName }),
    ...(publisher && { publisher }),
  };
}

/** Of the first such line without a quote inside. In two steps: one pattern for both takes minutes over a row of blanks. */
function plainValue(head: string, key: string): string | undefined {
  for (const [, rest = ''] of head.matchAll(new RegExp(`^[ \\t]*${key}:(.*)`, 'gm'))) {
    const value = /^["']?([^"']+)["']?$/.exec(rest.trim())?.[1];
    if (value) return value.trim();
  }
  return undefined;
}

/** The front matter as a bundle must have it: at the very start, between lines that end in a bare line feed. */
export function readFrontmatter(text: string): Fields | undefined {
  const head = /^---\n([\s\S]*?)\n---/.exec(text)?.[1];
  return head === undefined ? undefined : yamlFields(head);
}

/** Of a skill that is imported on its own, which may have none, or come from Windows. Nothing when it is no YAML. */
export function importedFrontmatter(text: string): Fields | undefined {
  return yamlFields(/^\uFEFF?---\r?\n((?:.*\r?\n)*?)---\r?(?:\n|$)/.exec(text)?.[1] ?? '');
}
