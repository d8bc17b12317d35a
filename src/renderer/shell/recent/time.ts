import { momentFormats } from '../../moment.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const WEEK = 7 * DAY;

/** When a conversation was last active: "2h ago" within a week, else its date; nothing without a time. */
export function sidebarTime(seconds: number, now: number, locale: string, justNow: string): string | null {
  const date = new Date(seconds * 1000);
  if (seconds === 0 || Number.isNaN(date.getTime())) return null;
  const format = momentFormats(locale);
  const age = now - date.getTime();
  if (age < 0 || age >= WEEK) {
    const sameYear = date.getFullYear() === new Date(now).getFullYear();
    return (sameYear ? format.day : format.dayOfYear).format(date);
  }
  if (age < MINUTE) return justNow;
  if (age < HOUR) return format.ago.format(-Math.floor(age / MINUTE), 'minute');
  if (age < DAY) return format.ago.format(-Math.floor(age / HOUR), 'hour');
  return format.ago.format(-Math.floor(age / DAY), 'day');
}
