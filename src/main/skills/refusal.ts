import type { BundleInstallResult, SkillFailure, SkillFailureCode } from '../../shared/skills/outcomes.ts';
import { ArchiveError } from '../archives/index.ts';
import { isDiskFull } from '../roots/index.ts';

/** Ends a change from however deep within it; the caller gets the code. */
export class Refusal extends Error {
  readonly failure: SkillFailure;

  constructor(
    error: SkillFailureCode,
    values?: Record<string, string>,
    more?: Pick<SkillFailure, 'problems' | 'plugins'>,
  ) {
    super(values?.file ? `${error}: ${values.file}` : error);
    this.failure = { error, ...(values && { values }), ...more };
  }
}

export function failureOf(error: unknown): SkillFailure {
  if (error instanceof Refusal) return error.failure;
  if (error instanceof ArchiveError) return { error: error.code, values: { name: error.entry ?? '' } };
  if (isDiskFull(error)) return { error: 'disk-full' };
  return { error: 'system', values: { reason: error instanceof Error ? error.message : String(error) } };
}

export const failed = (error: unknown): BundleInstallResult => ({
  success: false,
  needsRestart: false,
  ...failureOf(error),
});
