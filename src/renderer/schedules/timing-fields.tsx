/*
 * Edits the timing of a job as a controlled form: the values live with the caller, and every edit
 * passes a whole new timing to onChange. The chosen frequency decides which further fields appear;
 * the values of the hidden ones are passed along untouched. The only state kept here is whether
 * the cron field was left, which holds its error back.
 */
import { useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { Field, Input, Select, TimeField } from '../ui/index.ts';
import {
  buildSchedule,
  everyHours,
  everyMinutes,
  HOUR_STEPS,
  MINUTE_STEPS,
  type Timing,
  WEEKDAYS,
} from './schedule-text.ts';

/**
 * Each word serves twice: as it stands it completes a translation key, in lower case it is the
 * stored value. "Daily" gives "schedules.frequencyDaily" and "daily".
 */
const FREQUENCIES = ['Minutes', 'Hourly', 'Daily', 'Weekly', 'Custom'] as const;
/**
 * The number itself indexes WEEKDAYS and is the option's value; its position here only sets the
 * order shown, with 0 last.
 */
const FROM_MONDAY = [1, 2, 3, 4, 5, 6, 0] as const;

interface TimingFieldsProps {
  timing: Timing;
  /** The engine's machine may stand in another time zone. */
  isFar: boolean;
  onChange(timing: Timing): void;
}

export function TimingFields({ timing, isFar, onChange }: TimingFieldsProps) {
  const { t } = useI18n();
  const { frequency } = timing;
  /** Said only once the field is left: half an expression is none yet. */
  const [cronLeft, setCronLeft] = useState(false);

  // The label is passed apart from the name because the two can differ: hourlyInterval is labelled
  // by "hoursInterval".
  const choice = (name: keyof Timing, label: string, options: [value: string | number, text: string][]) => (
    <Field label={t(`schedules.${label}`)}>
      <Select value={timing[name]} onChange={(value) => onChange({ ...timing, [name]: value })}>
        {options.map(([value, text]) => (
          <option key={value} value={value}>
            {text}
          </option>
        ))}
      </Select>
    </Field>
  );
  // Fits controls that report the bare value, so it can be spread into TimeField. Input reports an
  // event, which is unpacked by hand below.
  const bound = (name: keyof Timing) => ({
    value: timing[name],
    onChange: (value: string) => onChange({ ...timing, [name]: value }),
  });
  const cron = bound('customCron');
  const clock = isFar ? t('schedules.farClock') : '';

  return (
    <div className="job-timing">
      {choice(
        'frequency',
        'frequency',
        FREQUENCIES.map((it) => [it.toLowerCase(), t(`schedules.frequency${it}`)]),
      )}
      {frequency === 'minutes' &&
        choice(
          'minutesInterval',
          'minutesInterval',
          MINUTE_STEPS.map((n) => [n, everyMinutes(n, t)]),
        )}
      {frequency === 'hourly' &&
        choice(
          'hourlyInterval',
          'hoursInterval',
          HOUR_STEPS.map((n) => [n, everyHours(n, t)]),
        )}
      {frequency === 'weekly' &&
        choice(
          'weeklyDay',
          'weekday',
          FROM_MONDAY.map((n) => [n, t(`schedules.${WEEKDAYS[n]}`)]),
        )}
      {(frequency === 'daily' || frequency === 'weekly') && (
        <TimeField key={frequency} label={t('schedules.executionTime')} help={clock} {...bound(`${frequency}Time`)} />
      )}
      {frequency === 'custom' && (
        <Field
          label={t('schedules.cronExpression')}
          help={[t('schedules.cronHint'), clock].filter(Boolean).join(' · ')}
          error={cronLeft && cron.value.trim() !== '' && !buildSchedule(timing) && t('schedules.badCron')}
        >
          <Input
            className="code"
            placeholder={t('schedules.cronPlaceholder')}
            value={cron.value}
            onChange={(event) => {
              // Every edit withdraws the error until the next blur, or it would flicker while an
              // expression is being corrected.
              setCronLeft(false);
              cron.onChange(event.target.value);
            }}
            onBlur={() => setCronLeft(true)}
          />
        </Field>
      )}
    </div>
  );
}
