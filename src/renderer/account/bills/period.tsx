/*
 * Lets the user pick the billing period, from presets or by typing two days. A preset is turned
 * into a range and reported at once, while "custom" only opens a form whose days stay a draft
 * until they are applied and pass the check. The range in force belongs to the parent and comes
 * back as a prop.
 */
import { useState } from 'react';
import { type BillingDateRange, billingPresetRange, billingRangeError } from '../../../shared/billing/days.ts';
import { useI18n } from '../../i18n/index.ts';
import { Banner, Choice, Field, Form, Input, SubmitButton } from '../../ui/index.ts';

const PRESETS = ['today', 'yesterday', 'month', 'last', 'custom'] as const;

interface PeriodProps {
  range: BillingDateRange;
  onChange(range: BillingDateRange): void;
}

function CustomDays({ range, onChange }: PeriodProps) {
  const { t } = useI18n();
  // A draft copied from the range in force when the form appears. Choosing "custom" after another
  // preset mounts the form afresh, so it starts from that preset's days.
  const [days, setDays] = useState(range);
  const [error, setError] = useState<'reversed' | 'invalid'>();
  function apply() {
    // An empty `to` sorts before any date as text, so without the test for it a half-filled form
    // would be called reversed instead of invalid.
    if (billingRangeError(days)) return setError(days.to && days.from > days.to ? 'reversed' : 'invalid');
    setError(undefined);
    onChange(days);
  }
  return (
    <Form data-no-loss onSubmit={apply}>
      <div className="money-line days">
        {(['from', 'to'] as const).map((end) => (
          <Field key={end} label={t(`settings.account.period.${end}`)}>
            <Input
              type="date"
              value={days[end]}
              onChange={(event) => {
                setDays({ ...days, [end]: event.target.value });
                setError(undefined);
              }}
            />
          </Field>
        ))}
        <SubmitButton>{t('settings.account.period.apply')}</SubmitButton>
      </div>
      {error && <Banner tone="bad">{t(`settings.account.period.${error}`)}</Banner>}
    </Form>
  );
}

export function Period({ range, onChange }: PeriodProps) {
  const { t } = useI18n();
  // Not derived from `range`: it has to name the same preset that `Bills` starts its range with.
  const [preset, setPreset] = useState<(typeof PRESETS)[number]>('month');
  return (
    <>
      <Choice
        label={t('settings.account.period.label')}
        value={preset}
        options={PRESETS.map((value) => ({ value, label: t(`settings.account.period.${value}`) }))}
        onChange={(chosen) => {
          setPreset(chosen);
          if (chosen !== 'custom') onChange(billingPresetRange(chosen));
        }}
      />
      {preset === 'custom' && <CustomDays range={range} onChange={onChange} />}
      <p className="soft">{t('settings.account.period.line', { from: range.from, to: range.to })}</p>
    </>
  );
}
