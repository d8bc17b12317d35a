/** What a bundle's parts must say. Each check is given what was read, and answers the problems in a fixed order. */
import { ifText, textsOf } from '../../../shared/record.ts';
import type { BundleProblem, BundleProblemCode } from '../../../shared/skills/outcomes.ts';
import type { BundleManifest } from '../../../shared/skills/records.ts';
import { readFrontmatter, yamlFields } from './front-matter.ts';
import { MANIFEST_FILE } from './layout.ts';

const SLUG = /^[a-z0-9][a-z0-9-]*$/;
const SEMVER = /^\d+\.\d+\.\d+/;
const VALID_KINDS = ['standalone', 'backend', 'exclusive', 'platform', 'model-provider'];

export const isSlug = (name: unknown): name is string => typeof name === 'string' && SLUG.test(name);

/** Nothing for a text that is no JSON object. Name and version are still unchecked. */
export function parseManifest(text: string | undefined): BundleManifest | undefined {
  let fields: Record<string, unknown> | null;
  try {
    fields = JSON.parse(text ?? '');
  } catch {
    // As good as none, and reported as that.
    return undefined;
  }
  if (typeof fields !== 'object' || fields === null) return undefined;
  const optional = (value: unknown) => ifText(value)?.trim() || undefined;
  return {
    name: ifText(fields.name) ?? '',
    displayName: optional(fields.displayName),
    publisher: optional(fields.publisher),
    description: optional(fields.description),
    version: ifText(fields.version) ?? '',
    skills: textsOf(fields.skills),
    plugins: textsOf(fields.plugins),
    needsRestart: typeof fields.needsRestart === 'boolean' ? fields.needsRestart : undefined,
  };
}

const each = (code: BundleProblemCode, names: string[]): BundleProblem[] => names.map((name) => ({ code, name }));
const lacking = (names: string[], among: string[]) => [...new Set(names).difference(new Set(among))];

export function checkTopLevel(names: string[]): BundleProblem[] {
  const isAllowed = (name: string) =>
    ['skills', 'plugins', MANIFEST_FILE].includes(name) || /^readme|^\.|\.ya?ml$/i.test(name);
  return each(
    'stray-entry',
    names.filter((name) => !isAllowed(name)),
  );
}

export function checkManifestConsistency(
  { name, version, skills, plugins }: BundleManifest,
  folders: Pick<BundleManifest, 'skills' | 'plugins'>,
): BundleProblem[] {
  return [
    ...(isSlug(name) ? [] : [{ code: 'bad-name' } as const]),
    ...(SEMVER.test(version) ? [] : [{ code: 'bad-version' } as const]),
    ...each('undeclared-skill', lacking(folders.skills, skills)),
    ...each('absent-skill', lacking(skills, folders.skills)),
    ...each('undeclared-plugin', lacking(folders.plugins, plugins)),
    ...each('absent-plugin', lacking(plugins, folders.plugins)),
    ...each(
      'bad-skill-slug',
      skills.filter((slug) => !isSlug(slug)),
    ),
    ...each(
      'bad-plugin-slug',
      plugins.filter((slug) => !isSlug(slug)),
    ),
  ];
}

export function checkOneSkillMd(label: string, text: string): BundleProblem[] {
  const fields = readFrontmatter(text);
  if (!fields) return [{ code: 'bad-front-matter', name: label }];
  const problems: BundleProblem[] = [];
  const name = ifText(fields.name);
  if (!name || name.length > 64) problems.push({ code: 'bad-skill-name', name: label });
  if (!ifText(fields.description)) problems.push({ code: 'no-description', name: label });
  return problems;
}

/** `settings` is the plugin's `plugin.yaml`, `code` its `__init__.py`. */
export function checkPlugin(name: string, settings?: string, code?: string): BundleProblem[] {
  if (settings === undefined) return [{ code: 'no-plugin-file', name }];
  const fields = yamlFields(settings);
  if (!fields) return [{ code: 'bad-plugin-file', name }];
  const problems: BundleProblem[] = [];
  const kind = ifText(fields.kind) ?? 'standalone';
  if (!VALID_KINDS.includes(kind)) problems.push({ code: 'bad-plugin-kind', name, kind });
  if (code === undefined) problems.push({ code: 'no-plugin-code', name });
  else if (!/\bdef\s+register\s*\(/.test(code)) problems.push({ code: 'no-register', name });
  return problems;
}
