/*
 * Shows which organisation the user is working for, with one button that opens the enterprise
 * center and one that leads to the identities in the settings. A failed attempt to open the center
 * is explained at its field.
 */
import { useEffect, useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { createLatest } from '../latest.ts';
import { useSettingsModal } from '../settings/index.ts';
import { Button, Field } from '../ui/index.ts';
import { onWindowEvent } from '../window-events.ts';

/** In place of the account while its user works for an organisation. */
export function OrganizationBlock({ name }: { name?: string }) {
  const { t } = useI18n();
  const text = <Key extends string>(key: Key) => t(`settings.account.org.${key}`);
  const { openSettings } = useSettingsModal();
  const [centerError, setCenterError] = useState<string>();
  // Handed over as an initialiser, so a single tracker serves the component for its whole life.
  const [attempts] = useState(createLatest);

  // An attempt begun under the previous login must not leave its error under the new one.
  useEffect(() => onWindowEvent('auth:changed', attempts.forget), [attempts]);

  async function openCenter() {
    const isCurrent = attempts.begin();
    const reply = await window.ostrelAPI.orgOpenEnterpriseCenter().catch(() => undefined); // said below
    // A reply that has been overtaken changes nothing, not even an error already shown.
    if (!isCurrent()) return;
    const unconfigured = reply?.ok === false && reply.error === 'enterprise-center-unconfigured';
    // Success clears an earlier error. A missing configuration has its own text, and any other
    // refusal or a rejected call reads as unavailable.
    setCenterError(reply?.ok ? undefined : unconfigured ? 'centerUnconfigured' : 'centerUnavailable');
  }

  return (
    <>
      <section className="list" aria-label={text('title')}>
        <div className="row still">
          <span className="fill soft">{text('current')}</span>
          <bdi>{name ?? text('nameUnconfirmed')}</bdi>
        </div>
        <Field across group label={text('center')} help={text('centerHint')} error={centerError && text(centerError)}>
          <Button onClick={openCenter}>{text('centerOpen')}</Button>
        </Field>
        <Field across group label={text('identities')} help={text('identitiesHint')}>
          <Button onClick={() => openSettings('organization')}>{text('identitiesOpen')}</Button>
        </Field>
      </section>
      <p className="note soft">{text('paidByOrg')}</p>
    </>
  );
}
