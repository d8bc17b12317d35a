import { FULL_DISK } from '../shared/full-disk.ts';
import { t } from './i18n/index.ts';

/** What a failed request says, without the words that the bridge puts before it: a code, a sentence, or nothing. */
export function refusalOf(failure: unknown): string {
  return failure instanceof Error ? failure.message.replace(/^Error invoking remote method '[^']*': /, '') : '';
}

/** Why models or keys were not saved: in the main process's own words, if it has any. A mere code tells nobody anything. */
export function whyNotSaved(failure: unknown): string {
  const said = refusalOf(failure);
  return /^[\w.:-]*$/.test(said) ? t('setup.saveFailed') : plainly(said);
}

/** The system's words for a full disk are the one reason that people often meet, and they get it in their own. */
export const plainly = (said: string): string => (FULL_DISK.test(said) ? t('install.failures.disk-full') : said);
