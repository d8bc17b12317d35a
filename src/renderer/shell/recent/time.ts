const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const WEEK = 7 * DAY;

export interface SidebarTime {
  label: string;
  /** For machines: ISO 8601, UTC. */
  iso: string;
  /** The whole local date and time. */
  full: string;
}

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

/** When a conversation was last active: "2h ago" within a week, else its date; nothing without a time. */
export function sidebarTime(seconds: number, now: number, locale: string, justNow: string): SidebarTime | null {
  const date = new Date(seconds * 1000);
  if (seconds === 0 || Number.isNaN(date.getTime())) return null;
  const format = formats.get(locale) ?? makeFormats(locale);
  formats.set(locale, format);
  const age = now - date.getTime();

  function label(): string {
    if (age < 0 || age >= WEEK) {
      const sameYear = date.getFullYear() === new Date(now).getFullYear();
      return (sameYear ? format.day : format.dayOfYear).format(date);
    }
    if (age < MINUTE) return justNow;
    if (age < HOUR) return format.relative.format(-Math.floor(age / MINUTE), 'minute');
    if (age < DAY) return format.relative.format(-Math.floor(age / HOUR), 'hour');
    return format.relative.format(-Math.floor(age / DAY), 'day');
  }
  return { label: label(), iso: date.toISOString(), full: format.full.format(date) };
}
