import { useI18n } from '../../i18n/index.ts';

export function useWords() {
  const { t, locale } = useI18n();
  const say = (key: string, values?: Record<string, string | number>) => t(`settings.intranet.${key}`, values);
  return {
    say,
    failure: (code: string, otherwise: string) =>
      t(`settings.intranet.error.${code}`, { defaultValue: say(otherwise) }),
    /** A box may write anything for a time: what is no date is shown as it stands. */
    displayTime(time: string): string {
      const date = new Date(time);
      if (!/^\d{4}-\d\d-\d\d/.test(time) || Number.isNaN(date.getTime())) return time;
      const parts = {
        year: 'numeric',
        month: '2-digit',
        day: '2-digit',
        hour: '2-digit',
        minute: '2-digit',
        hourCycle: 'h23',
      } as const;
      const text = date.toLocaleString(locale, parts);
      return locale.startsWith('zh') ? text.replaceAll('/', '-') : text;
    },
  };
}
