import { describeAccessDenied } from '../../../shared/organizations/refusals.ts';
import { getLocale, t } from '../../i18n/index.ts';

export const inUsersLanguage = (key: string, values?: Record<string, string>) => t(key, getLocale(), values);

/** Why no engine may start at an organisation's cost; nothing for any other refusal. */
export function orgStartRefusalText(code: string | undefined, reasons: readonly string[] = []): string | undefined {
  if (code === 'org-runtime-policy-unavailable') return t('organization.refusals.noPolicy');
  if (code !== 'org-runtime-credential-unavailable') return undefined;
  return reasons.length > 0 ? describeAccessDenied(reasons, inUsersLanguage) : t('organization.refusals.noToken');
}
