import { isPort } from '../../shared/account.ts';
import { t } from '../i18n/index.ts';

/** Explains why a workspace could not be switched while another program holds its port; nothing for other errors. */
export function accountPortConflictHint(locale: string, error: unknown, port: unknown): string | undefined {
  if (error !== 'switch-port-conflict') return undefined;
  if (!isPort(port)) return t('common.recovery.unknownPortConflict', locale);
  return t('common.recovery.portConflict', locale, { port });
}

export interface Refusal {
  error?: string;
  port?: number;
}

/** The words for a refused sign-in. A code that has none is never shown itself. */
export function signInErrorText(locale: string, { error = 'generic', port }: Refusal): string {
  const key = `settings.account.errors.${error}`;
  const text = accountPortConflictHint(locale, error, port) ?? t(key, locale);
  return text === key ? t('settings.account.errors.generic', locale) : text;
}
