import { useI18n } from '../../../i18n/index.ts';
import { formatMoment, momentFormats } from '../../../moment.ts';
import { useToday } from '../../../today.ts';

const EARLIEST = Date.UTC(2020);
/** The last instant that a date can hold. */
const LATEST = 8.64e15;

/** When a row was written: seconds from stored history, milliseconds from live rows, and what other engines send. */
function epochMs(value: number | undefined): number | undefined {
  if (value === undefined || !Number.isFinite(value)) return undefined;
  const ms = value < 1e12 ? value * 1000 : value < 1e14 ? value : value < 1e17 ? value / 1000 : value / 1e6;
  return ms >= EARLIEST && ms <= LATEST ? ms : undefined;
}

export function Time({ value, spoken }: { value: number | undefined; spoken?: boolean }) {
  const { t, locale } = useI18n();
  const today = useToday();
  const ms = epochMs(value);
  if (ms === undefined) return null;
  const date = new Date(ms);
  const { time, exact } = momentFormats(locale);
  return (
    <time dateTime={date.toISOString()} data-tip={exact.format(date)}>
      {spoken && `${t('reading.voiceTranscript')} · `}
      {date.toDateString() === today ? time.format(date) : formatMoment(ms, locale)}
    </time>
  );
}
