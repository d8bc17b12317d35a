import { useEffect, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { Button } from '../../ui/index.ts';
import { OstrelLogo } from './logo.tsx';
import { accountPortConflictHint } from './port-conflict.ts';

/** For a window whose saved sign-in could not be verified: the workspace stays locked until a safe restart. */
export default function AccountRecovery() {
  const { t, locale } = useI18n();
  const restarting = t('common.recovery.restarting');
  const [busy, setBusy] = useState(false);
  const [note, setNote] = useState('');

  useEffect(() => {
    let open = true;
    window.ostrelAPI
      .authStatus()
      .then((status) => {
        if (!open) return;
        if (status.relaunching === true) {
          setBusy(true);
          setNote(restarting);
        } else {
          const conflict = accountPortConflictHint(locale, status.error, status.port);
          if (conflict) setNote(conflict);
        }
      })
      .catch(() => {}); // The screen works without the status; "restart" reads it anew.
    return () => {
      open = false;
    };
  }, [locale, restarting]);

  async function restart() {
    setBusy(true);
    setNote('');
    try {
      const reply = await window.ostrelAPI.authRecoveryRestart();
      if (reply.ok && reply.relaunching) {
        setNote(restarting);
        return;
      }
      const refusal = reply.error === 'switch-busy' ? 'common.recovery.busy' : 'common.recovery.failed';
      setNote(accountPortConflictHint(locale, reply.error, reply.port) ?? t(refusal));
    } catch {
      setNote(t('common.recovery.unavailable'));
    }
    setBusy(false);
  }

  return (
    <main className="screen" aria-label={t('common.recovery.label')}>
      <div className="column">
        <header>
          <OstrelLogo size={44} />
          <h1>{t('common.recovery.title')}</h1>
          <p className="read">{t('common.recovery.text')}</p>
        </header>
        <div className="do">
          <Button kind="primary" size="large" busy={busy} onClick={restart}>
            {t('common.recovery.restart')}
          </Button>
          <Button size="large" onClick={() => window.ostrelAPI.quitApp()}>
            {t('common.recovery.quit')}
          </Button>
        </div>
        <p className="soft" role="status">
          {note}
        </p>
      </div>
    </main>
  );
}
