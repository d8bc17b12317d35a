import { useI18n } from '../../i18n/index.ts';
import { formatMoment } from '../../moment.ts';

export function useWords() {
  const { t, locale } = useI18n();
  const say = <Key extends string>(key: Key, values?: Record<string, string | number>) =>
    t(`settings.intranet.${key}`, values);
  return {
    say,
    failure: (code: string, otherwise: string) =>
      t(`settings.intranet.error.${code}`, { defaultValue: say(otherwise) }),
    /** A box may write anything for a time: what is no date is shown as it stands. */
    displayTime(time: string): string {
      return /^\d{4}-\d\d-\d\d/.test(time) ? formatMoment(time, locale) : time;
    },
  };
}
