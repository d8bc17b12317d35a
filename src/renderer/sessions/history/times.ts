import { type CachedSession, sessionActivityTime } from '../../../shared/history/sessions.ts';
import { formatMoment, momentFormats } from '../../moment.ts';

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

/** As much of a time as the heading above it doesn't say; nothing for one that isn't known. */
export function formatTime(seconds: number, under: Period | undefined, locale: string): string {
  const date = new Date(seconds * 1000);
  if (!seconds || Number.isNaN(date.getTime())) return '';
  if (!under) return formatMoment(date.getTime(), locale);
  const { time, weekday, day, dayOfYear } = momentFormats(locale);
  if (under === 'earlier') return (date.getFullYear() === new Date().getFullYear() ? day : dayOfYear).format(date);
  return (under === 'thisWeek' ? `${weekday.format(date)} ` : '') + time.format(date);
}
