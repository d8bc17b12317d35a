/*
 * Turns moments into Beijing calendar days, builds the preset billing ranges from them, and checks
 * ranges of unknown shape. Days stay YYYY-MM-DD strings throughout, so the machine's own zone
 * never enters and string order is date order.
 */
import { isRecord } from '../record.ts';

/** The service keeps its books in this zone, so the bills do too, wherever the machine stands. */
export const BILLING_TIME_ZONE = 'Asia/Shanghai';

const HOUR_MS = 3_600_000;

/** Both days are included, written YYYY-MM-DD. */
export interface BillingDateRange {
  from: string;
  to: string;
  timeZone?: string;
}

type RangePreset = 'today' | 'yesterday' | 'month' | 'last';

function realDay(value: unknown): value is string {
  if (typeof value !== 'string' || !/^\d{4}-\d\d-\d\d$/.test(value)) return false;
  // A day such as 2024-02-30 gives null here or rolls over into March, and fails either way.
  return new Date(`${value}T00:00:00Z`).toJSON()?.startsWith(value) === true;
}

export function billingRangeError(range: unknown): 'invalid-date-range' | 'invalid-time-zone' | undefined {
  if (range === undefined) return undefined;
  if (!isRecord(range) || !realDay(range.from) || !realDay(range.to) || range.from > range.to) {
    return 'invalid-date-range';
  }
  return range.timeZone === undefined || range.timeZone === BILLING_TIME_ZONE ? undefined : 'invalid-time-zone';
}

/** YYYY-MM-DD HH:MM in Beijing; nothing for what is no time. */
export function beijingTime(time: unknown): string | undefined {
  if (typeof time !== 'number') return undefined;
  // Shifted by eight hours, the UTC fields read as Beijing's: 16:30 UTC on 31 January becomes
  // 00:30 on 1 February.
  return new Date(time + 8 * HOUR_MS).toJSON()?.slice(0, 16).replace('T', ' ');
}

export const beijingDay = (time: unknown) => beijingTime(time)?.slice(0, 10);

const dayBefore = (day: string) => new Date(Date.parse(day) - 24 * HOUR_MS).toISOString().slice(0, 10);
const firstOfMonth = (day: string) => `${day.slice(0, 8)}01`;

export function billingPresetRange(preset: RangePreset, now = Date.now()): BillingDateRange {
  const today = beijingDay(now) ?? '';
  // On 2024-03-15, "last" ends on 2024-02-29, the day before 2024-03-01, and so starts on
  // 2024-02-01.
  const to = { today, yesterday: dayBefore(today), month: today, last: dayBefore(firstOfMonth(today)) }[preset];
  return { from: preset === 'month' || preset === 'last' ? firstOfMonth(to) : to, to, timeZone: BILLING_TIME_ZONE };
}
