import { type BundleProblem, DAMAGED_MARKER, type SkillFailure } from '../../shared/skills/outcomes.ts';
import { getLocale, t } from '../i18n/index.ts';
import { refusalOf } from '../refusal.ts';

const MOST_PROBLEMS = 30;

export function problemsText(problems: BundleProblem[]): string {
  const told = problems
    .slice(0, MOST_PROBLEMS)
    .map(({ code, ...values }) => t(`skills.problems.${code}`, getLocale(), values));
  return [...told, ...(problems.length > told.length ? ['…'] : [])].join('; ');
}

/** A code in the user's language; an engine's own words as they come. */
export function failureText({ error, values = {}, problems }: SkillFailure): string {
  if (problems) return t('extensions.validateFailed') + problemsText(problems);
  const key = `skills.failures.${error}`;
  const text = t(key, getLocale(), { ...values, source: originText(values) });
  return text === key ? error || t('skills.installFailed') : text;
}

function originText({ source = 'local', bundle }: Record<string, string>): string {
  return source === 'bundle' && bundle
    ? t('skills.sourceBundle', getLocale(), { name: bundle })
    : t(`skills.origins.${source}`);
}

/** A request that was rejected, in the form of one that answered with a failure. */
export function rejection(failure: unknown): SkillFailure {
  const error = refusalOf(failure).replace(/^Error: /, '');
  return error.startsWith(DAMAGED_MARKER)
    ? { error: 'marker-damaged', values: { file: error.slice(DAMAGED_MARKER.length) } }
    : { error };
}
