/*
 * Draws the ways out of a locked window: restart, sign in, go on as a guest or quit. Two status
 * requests on mounting decide which of them are open and what the note says. Restart and guest
 * both run through `leave`, which stays busy once a relaunch is under way and otherwise turns the
 * refusal into a note. Signing in swaps the screen for the login gate; both of its ways out lead
 * back here, with this component's state kept.
 */
import { useEffect, useState } from 'react';
import type { RootSwitchResult } from '../../../shared/account.ts';
import { accountPortConflictHint } from '../../account/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { Button } from '../../ui/index.ts';
import { LoginGate } from './login-gate.tsx';
import { OstrelLogo } from './logo.tsx';
import { NewsHeading } from './news-heading.tsx';
import { ScreenLanguage } from './screen-language.tsx';

/** For a window whose saved sign-in could not be verified: the workspace stays locked until a safe restart. */
export default function AccountRecovery() {
  const { t, locale } = useI18n();
  // A plain string compares by value, so the effect below asks again only when the language or
  // this text changes.
  const restarting = t('common.recovery.restarting');
  // 'back' draws the same screen as 'options', but tells the heading so and puts the focus on the
  // sign-in button.
  const [view, setView] = useState<'options' | 'login' | 'back'>('options');
  const [busy, setBusy] = useState(false);
  const [note, setNote] = useState('');
  /** While nobody can tell whose root this is, neither a login nor a guest may move anything. */
  const [ownerUnknown, setOwnerUnknown] = useState(true);
  const [lacksKeyring, setLacksKeyring] = useState(false);
  const [canSignIn, setCanSignIn] = useState(false);

  useEffect(() => {
    // Cleared on cleanup, so that answers to an earlier run of the effect change nothing.
    let open = true;
    const api = window.ostrelAPI;
    // The screen works without either status; "restart" reads them anew.
    void Promise.allSettled([
      api.dataRootStatus().then(({ recoveryReason }) => {
        if (!open) return;
        // A failed request never gets here: `ownerUnknown` stays true, and sign-in and guest stay
        // disabled.
        setOwnerUnknown(recoveryReason === 'identity-io-unknown');
        setLacksKeyring(recoveryReason === 'storage-unavailable');
      }),
      api.authStatus().then(
        (status) => {
          if (!open) return;
          // If the status request itself fails, sign-in is offered all the same.
          setCanSignIn(status.available);
          if (status.relaunching) setBusy(true);
          const text = status.relaunching ? restarting : accountPortConflictHint(locale, status.error, status.port);
          if (text) setNote(text);
        },
        () => open && setCanSignIn(true),
      ),
    ]);
    return () => {
      open = false;
    };
  }, [locale, restarting]);

  async function leave(request: () => Promise<RootSwitchResult>) {
    setBusy(true);
    setNote('');
    try {
      const reply = await request();
      if (reply.ok && reply.relaunching) {
        // Returns with `busy` still set, so the buttons don't come back to life before the
        // relaunch.
        setNote(restarting);
        return;
      }
      const refusal = reply.error === 'switch-busy' ? 'common.recovery.busy' : 'common.recovery.failed';
      // A port conflict has a more exact text, which goes before the general refusal.
      setNote(accountPortConflictHint(locale, reply.error, reply.port) ?? t(refusal));
    } catch {
      setNote(t('common.recovery.unavailable'));
    }
    // Reached after a refusal or a thrown error, so that the user can try again.
    setBusy(false);
  }

  if (view === 'login') {
    const done = () => {
      setNote(t('common.recovery.verified'));
      setView('back');
    };
    return <LoginGate onDone={done} onBack={() => setView('back')} />;
  }

  const barred = busy || ownerUnknown;
  return (
    <main className="screen" aria-label={t('common.recovery.label')}>
      <div className="column">
        <header>
          <OstrelLogo size={44} />
          <NewsHeading back={view === 'back'}>{t('common.recovery.title')}</NewsHeading>
          <p className="read">{t('common.recovery.text')}</p>
          {lacksKeyring && <p className="read">{t('common.recovery.keyring')}</p>}
        </header>
        <div className="ways-on">
          <Button kind="primary" size="large" busy={busy} onClick={() => leave(window.ostrelAPI.authRecoveryRestart)}>
            {t('common.recovery.restart')}
          </Button>
          {canSignIn && (
            <Button size="large" disabled={barred} autoFocus={view === 'back'} onClick={() => setView('login')}>
              {t('common.recovery.verify')}
            </Button>
          )}
          <Button size="large" disabled={barred} onClick={() => leave(window.ostrelAPI.authRecoveryGuest)}>
            {t('common.recovery.guest')}
          </Button>
          <Button kind="quiet" size="large" onClick={() => window.ostrelAPI.quitApp()}>
            {t('common.recovery.quit')}
          </Button>
        </div>
        <p className="soft" role="status">
          {note}
        </p>
      </div>
      <ScreenLanguage />
    </main>
  );
}
