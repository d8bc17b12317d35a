/*
 * Shows the consent to analytics as a switch and reports when a change did not hold.
 */
import { useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Field, Switch } from '../../ui/index.ts';
import { isAnalyticsEnabled, setAnalyticsConsent } from '../analytics.ts';

export function PrivacyPane() {
  const { t } = useI18n();
  const [agreed, setAgreed] = useState(isAnalyticsEnabled);
  const [lost, setLost] = useState(false);

  function turn(next: boolean): void {
    setAnalyticsConsent(next);
    // Reads the consent back instead of trusting `next`. If turning it on didn't take, the switch
    // stays off and the error appears.
    setAgreed(isAnalyticsEnabled());
    setLost(isAnalyticsEnabled() !== next);
  }

  return (
    <div className="list">
      <Field
        across
        label={t('settings.analytics.label')}
        help={t('settings.analytics.hint')}
        error={lost && t('settingsPanes.notSaved')}
      >
        <Switch checked={agreed} onChange={turn} />
      </Field>
    </div>
  );
}
