/** Cron counts anew in each hour and day, so only these steps are even. */
export const MINUTE_STEPS = [1, 2, 3, 4, 5, 6, 10, 12, 15, 20, 30];
export const HOUR_STEPS = [1, 2, 3, 4, 6, 8, 12];
/** In cron's order. */
export const WEEKDAYS = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday'] as const;

export const DEFAULT_TIMING = {
  frequency: 'daily',
  minutesInterval: '30',
  hourlyInterval: '1',
  dailyTime: '09:00',
  weeklyDay: '1',
  weeklyTime: '09:00',
  customCron: '',
};
export type Timing = typeof DEFAULT_TIMING;
type Translate = (key: string, values?: Record<string, string | number>) => string;

/** The least and the most that stands in each field of cron. */
const CRON_LIMITS = [
  [0, 59],
  [0, 23],
  [1, 31],
  [1, 12],
  [0, 7],
] as const;

/** Names of days and months, and signs that only some engines know, are left to the engine. */
function isCron(fields: readonly string[]): boolean {
  const fits = (field: string, [least, most]: readonly [number, number]) =>
    (field.replace(/\/\d+/g, '').match(/\d+/g) ?? []).every((n) => Number(n) >= least && Number(n) <= most);
  return fields.length === 5 && CRON_LIMITS.every((limits, index) => fits(fields[index] ?? '', limits));
}

/** The cron expression; nothing while the form doesn't make one. */
export function buildSchedule(timing: Timing): string | undefined {
  const at = (time: string) => (time ? time.split(':').slice(0, 2).map(Number).reverse().join(' ') : '');
  const text = {
    minutes: `*/${timing.minutesInterval} * * * *`,
    hourly: `0 */${timing.hourlyInterval} * * *`,
    daily: `${at(timing.dailyTime)} * * *`,
    weekly: `${at(timing.weeklyTime)} * * ${timing.weeklyDay}`,
  }[timing.frequency];
  const fields = (text ?? timing.customCron).trim().split(/\s+/);
  return isCron(fields) ? fields.join(' ') : undefined;
}

export const everyMinutes = (n: number, t: Translate) =>
  t(n === 1 ? 'schedules.everyMinute' : 'schedules.everyNMinutes', { n });
export const everyHours = (n: number, t: Translate) =>
  t(n === 1 ? 'schedules.everyHour' : 'schedules.everyNHours', { n });

/** Whether the engine that wrote this moment counts other hours than this computer. */
export const isOtherClock = (moment: string) => Number(moment.slice(11, 13)) !== new Date(moment).getHours();

/** In the form's own words; nothing for an expression that the form can't make. */
export function describeSchedule(schedule: string, t: Translate): string | undefined {
  const minutes = /^\*(?:\/(\d+))? \* \* \* \*$/.exec(schedule);
  if (minutes && MINUTE_STEPS.includes(Number(minutes[1] ?? 1))) return everyMinutes(Number(minutes[1] ?? 1), t);
  const hours = /^0 \*(?:\/(\d+))? \* \* \*$/.exec(schedule);
  if (hours && HOUR_STEPS.includes(Number(hours[1] ?? 1))) return everyHours(Number(hours[1] ?? 1), t);
  const [, minute, hour, day] = /^(\d\d?) (\d\d?) \* \* ([*0-7])$/.exec(schedule) ?? [];
  if (!minute || !hour) return undefined;
  const time = `${hour.padStart(2, '0')}:${minute.padStart(2, '0')}`;
  if (day === '*') return t('schedules.everyDayAt', { time });
  return t('schedules.everyWeekAt', { time, day: t(`schedules.${WEEKDAYS[Number(day) % 7]}`) });
}
