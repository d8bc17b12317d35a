const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const WEEK = 7 * DAY;

/** Making a formatter costs far more than using one. */
const formats = new Map<string, ReturnType<typeof makeFormats>>();

function makeFormats(locale: string) {
  return {
    relative: new Intl.RelativeTimeFormat(locale, { numeric: 'always', style: 'narrow' }),
    day: new Intl.DateTimeFormat(locale, { month: 'short', day: 'numeric' }),
    dayOfYear: new Intl.DateTimeFormat(locale, { month: 'short', day: 'numeric', year: 'numeric' }),
    full: new Intl.DateTimeFormat(locale, { dateStyle: 'medium', timeStyle: 'short' }),
  };
}

function formatsOf(locale: string) {
  const format = formats.get(locale) ?? makeFormats(locale);
  formats.set(locale, format);
  return format;
}

/** When a conversation was last active: "2h ago" within a week, else its date; nothing without a time. */
export function sidebarTime(seconds: number, now: number, locale: string, justNow: string): string | null {
  const date = new Date(seconds * 1000);
  if (seconds === 0 || Number.isNaN(date.getTime())) return null;
  const format = formatsOf(locale);
  const age = now - date.getTime();
  if (age < 0 || age >= WEEK) {
    const sameYear = date.getFullYear() === new Date(now).getFullYear();
    return (sameYear ? format.day : format.dayOfYear).format(date);
  }
  if (age < MINUTE) return justNow;
  if (age < HOUR) return format.relative.format(-Math.floor(age / MINUTE), 'minute');
  if (age < DAY) return format.relative.format(-Math.floor(age / HOUR), 'hour');
  return format.relative.format(-Math.floor(age / DAY), 'day');
}

/** The whole local date and time. */
export function fullTime(seconds: number, locale: string): string {
  return formatsOf(locale).full.format(seconds * 1000);
}
