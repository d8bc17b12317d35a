/*
 * Draws what the server-key store knows about the saved connection: the effect has the store read
 * it, and the button hands over to the store's `generate`. A local connection gets that button and
 * its outcome, the others only words.
 */
import { useEffect } from 'react';
import type { PublicConnectionConfig } from '../../../shared/engine/connection.ts';
import { useI18n } from '../../i18n/index.ts';
import { useStore } from '../../store.ts';
import { Banner, Button } from '../../ui/index.ts';
import { OutcomeBanner } from '../outcome.tsx';
import { useSettings } from '../settings-data.ts';

/** Says that the gateway of the saved connection has no key, and how it gets one. */
export function ServerKeyNotice({ stored }: { stored: PublicConnectionConfig }) {
  const { t } = useI18n();
  const { serverKey } = useSettings();
  const { missing, generating, outcome } = useStore(serverKey);
  useEffect(() => {
    const load = () => void serverKey.load(stored);
    load();
    // The effect hands back what this call returns, for React to run as cleanup before the next
    // subscription.
    return window.ostrelAPI.onChatReadinessInvalidated(load); // a gateway that starts makes itself a key
  }, [serverKey, stored]);

  if (stored.mode !== 'local') {
    return (
      missing && (
        <Banner>
          <strong>{t('settings.remoteEnvTitle')}</strong>
          <p>{t(stored.mode === 'ssh' ? 'settings.remoteEnvSshDesc' : 'settings.remoteEnvDesc')}</p>
        </Banner>
      )
    );
  }
  // The outcome stands outside the `missing` condition: a successful `generate` sets `missing` to
  // false in the same change that brings its message.
  return (
    <>
      {missing && (
        <Banner tone="warn" className="with-remedy">
          <strong>{t('settings.sessionDisabledTitle')}</strong>
          <p>{t('settings.sessionDisabledDesc')}</p>
          <Button size="small" busy={generating} onClick={serverKey.generate}>
            {t(generating ? 'settings.generating' : 'settings.generateKey')}
          </Button>
        </Banner>
      )}
      <OutcomeBanner outcome={outcome} />
    </>
  );
}
