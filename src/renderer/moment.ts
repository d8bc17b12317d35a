/** A moment in the user's time and language, "Tomorrow, 07:00" where the day has a name. What is no time stays as it is. */
export function formatMoment(when: string | number, locale: string, now = new Date()): string {
  const date = new Date(when);
  if (Number.isNaN(date.getTime())) return String(when);
  const days = Math.round((new Date(date).setHours(0, 0, 0, 0) - new Date(now).setHours(0, 0, 0, 0)) / 86_400_000);
  const clock = { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const;
  if (Math.abs(days) > 1) {
    const year = date.getFullYear() === now.getFullYear() ? undefined : 'numeric';
    return date.toLocaleString(locale, { weekday: 'short', year, month: 'short', day: 'numeric', ...clock });
  }
  const day = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }).format(days, 'day');
  return `${day.charAt(0).toLocaleUpperCase(locale)}${day.slice(1)} ${date.toLocaleTimeString(locale, clock)}`;
}
