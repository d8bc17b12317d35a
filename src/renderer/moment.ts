function makeFormats(locale: string) {
  const time = { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const;
  const day = { month: 'short', day: 'numeric' } as const;
  const year = { year: 'numeric' } as const;
  const format = (parts: Intl.DateTimeFormatOptions) => new Intl.DateTimeFormat(locale, parts);
  const moment = format({ ...day, ...time });
  const parts = moment.formatToParts();
  return {
    time: format(time),
    weekday: format({ weekday: 'short' }),
    day: format(day),
    dayOfYear: format({ ...day, ...year }),
    moment,
    momentOfYear: format({ ...day, ...year, ...time }),
    coming: format({ weekday: 'short', ...day, ...time }),
    exact: format({ ...day, ...year, ...time, second: '2-digit' }),
    ago: new Intl.RelativeTimeFormat(locale, { numeric: 'always', style: 'narrow' }),
    near: new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }),
    /** What stands between a day and a time, without the "日" of a date: a comma in most languages, none in Chinese. */
    between: parts[parts.findIndex(({ type }) => type === 'hour') - 1]?.value.replace(/\p{L}/gu, '') || ' ',
  };
}

const made = new Map<string, ReturnType<typeof makeFormats>>();

/** How a language writes moments, always with 24 hours. Kept, as making these takes longer than drawing a whole row. */
export function momentFormats(locale: string): ReturnType<typeof makeFormats> {
  const formats = made.get(locale) ?? makeFormats(locale);
  made.set(locale, formats);
  return formats;
}

/** A moment in the user's time and language: "Today, 09:02", "Mar 27, 18:30". What is no time stays as it is. */
export function formatMoment(when: string | number, locale: string, now = new Date()): string {
  const date = new Date(when);
  if (Number.isNaN(date.getTime())) return String(when);
  const formats = momentFormats(locale);
  const days = Math.round((new Date(date).setHours(0, 0, 0, 0) - new Date(now).setHours(0, 0, 0, 0)) / 86_400_000);
  if (Math.abs(days) <= 1) {
    const day = formats.near.format(days, 'day');
    return day.charAt(0).toLocaleUpperCase(locale) + day.slice(1) + formats.between + formats.time.format(date);
  }
  if (date.getFullYear() !== now.getFullYear()) return formats.momentOfYear.format(date);
  return (days > 0 ? formats.coming : formats.moment).format(date);
}
