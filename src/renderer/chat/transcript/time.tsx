import { useI18n } from '../../i18n/index.ts';

const EARLIEST = Date.UTC(2020);

/** When a row was written: seconds from stored history, milliseconds from live rows, and what other engines send. */
export function epochMs(value: number | undefined): number | undefined {
  if (value === undefined || !Number.isFinite(value)) return undefined;
  const ms = value < 1e12 ? value * 1000 : value < 1e14 ? value : value < 1e17 ? value / 1000 : value / 1e6;
  return ms >= EARLIEST ? ms : undefined;
}

const formats = new Map<string, Record<'time' | 'day' | 'exact', Intl.DateTimeFormat>>();

/** Kept, as making one takes longer than drawing the whole row. */
function formatsOf(locale: string) {
  const known = formats.get(locale);
  if (known) return known;
  const made = {
    time: new Intl.DateTimeFormat(locale, { timeStyle: 'short' }),
    day: new Intl.DateTimeFormat(locale, { dateStyle: 'medium', timeStyle: 'short' }),
    exact: new Intl.DateTimeFormat(locale, { dateStyle: 'medium', timeStyle: 'medium' }),
  };
  formats.set(locale, made);
  return made;
}

export function Time({ value }: { value: number | undefined }) {
  const { locale } = useI18n();
  const ms = epochMs(value);
  if (ms === undefined) return null;
  const date = new Date(ms);
  const isToday = date.toDateString() === new Date().toDateString();
  const { time, day, exact } = formatsOf(locale);
  return (
    <time dateTime={date.toISOString()} data-tip={exact.format(date)}>
      {(isToday ? time : day).format(date)}
    </time>
  );
}
