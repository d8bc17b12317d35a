import { type CachedSession, sessionActivityTime } from '../../../shared/history/sessions.ts';

type Period = 'today' | 'yesterday' | 'thisWeek' | 'earlier';

/** The rows under the day of their last activity, by which they are sorted. "This week" is the last seven days. */
export function groupSessions(rows: readonly CachedSession[], now: Date): [Period, CachedSession[]][] {
  // By the calendar, since a day hasn't always 24 hours.
  const daysAgo = (days: number) => new Date(now.getFullYear(), now.getMonth(), now.getDate() - days).getTime() / 1000;
  const starts = [
    ['today', daysAgo(0)],
    ['yesterday', daysAgo(1)],
    ['thisWeek', daysAgo(6)],
  ] as const;
  const periodOf = (row: CachedSession): Period =>
    starts.find(([, start]) => sessionActivityTime(row) >= start)?.[0] ?? 'earlier';
  return [...Map.groupBy(rows, periodOf)];
}

const HOUR = { hour: 'numeric', minute: '2-digit' } as const;
const DAY = { month: 'short', day: 'numeric' } as const;
const STYLES = {
  today: HOUR,
  yesterday: HOUR,
  thisWeek: { weekday: 'short', ...HOUR },
  earlier: DAY,
  otherYear: { ...DAY, year: 'numeric' },
  full: { dateStyle: 'medium', timeStyle: 'short' },
} as const;

/** Making a formatter costs far more than using one. */
const formats = new Map<string, Intl.DateTimeFormat>();

/** As much of a time as the heading above it doesn't say; nothing for one that isn't known. */
export function formatTime(seconds: number, under: Period | 'full', locale: string): string {
  const date = new Date(seconds * 1000);
  if (!seconds || Number.isNaN(date.getTime())) return '';
  const style = under === 'earlier' && date.getFullYear() !== new Date().getFullYear() ? 'otherYear' : under;
  const format = formats.get(locale + style) ?? new Intl.DateTimeFormat(locale, STYLES[style]);
  formats.set(locale + style, format);
  return format.format(date);
}
