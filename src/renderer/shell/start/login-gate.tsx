/*
 * Shows the sign-in form and decides when the user may leave it. A sign-in calls `onDone` at once,
 * or after a short note if the service is switching. Two questions asked on mount settle whether
 * skipping is offered; until both have answered it is not.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { SignInForm, useSignIn } from '../../account/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { AppModalBlockedContext, Button } from '../../ui/index.ts';
import { OstrelLogo } from './logo.tsx';
import { ScreenLanguage } from './screen-language.tsx';

/** Long enough to read that the model service is changing over. */
const SWITCHING_NOTE_MS = 1500;

interface LoginGateProps {
  /** Signed in, or skipped. */
  onDone(): void;
  /** For the recovery screen: the gate then leads back instead of being skipped. */
  onBack?(): void;
}

/** Signing in, over the whole window. */
export function LoginGate({ onDone, onBack }: LoginGateProps) {
  const { t } = useI18n();
  const [switching, setSwitching] = useState(false);
  // While switching, `onDone` is left to the timer below, so that the note can be read first.
  const signIn = useSignIn((reply) => (reply.switching ? setSwitching(true) : onDone()));
  const [relayAnswered, setRelayAnswered] = useState(false);
  const [rootLocked, setRootLocked] = useState<boolean>();

  useEffect(() => {
    const api = window.ostrelAPI;
    // Only the fact that the call has ended counts here; `allSettled` makes a failure end it too.
    void Promise.allSettled([api.relayManagedLoginRequired()]).then(() => setRelayAnswered(true));
    // Everything but a clear "not locked" of one of the three kinds counts as locked, a failed
    // question included.
    api
      .dataRootStatus()
      // An organisation's root is never used without its login.
      .then(({ locked, kind }) => locked !== false || !['legacy', 'account', 'guest'].includes(kind))
      .then(setRootLocked, () => setRootLocked(true));
  }, []);

  // Lets the timer call the newest `onDone` without depending on it; otherwise a new callback on a
  // render would start the wait again.
  const finish = useEffectEvent(onDone);
  useEffect(() => {
    if (!switching) return;
    const timer = setTimeout(finish, SWITCHING_NOTE_MS);
    return () => clearTimeout(timer);
  }, [switching]);

  async function skip() {
    const reply = await window.ostrelAPI.loginGateDismiss().catch(() => undefined); // the gate just stays
    if (reply?.ok) onDone();
  }

  // Compared with `false` because `undefined` means that the root's state isn't known yet.
  const skippable = relayAnswered && rootLocked === false && !signIn.relaunch;
  const note = signIn.relaunch ?? (switching ? 'settings.account.switching' : undefined);
  return (
    <AppModalBlockedContext value={false}>
      <section className="screen login-gate" aria-label={t('settings.account.title')}>
        <div className="column">
          <header>
            <OstrelLogo size={44} />
            <h1>
              {t('settings.account.gateTitle')} <span className="logo">{t('common.appName')}</span>
            </h1>
            {rootLocked && <p className="read">{t('settings.account.lockedNote')}</p>}
          </header>
          <SignInForm signIn={signIn} note={note && t(note)} autoFocus />
        </div>
        <ScreenLanguage />
        {(onBack || skippable) && (
          <Button kind="quiet" className="way-out" disabled={signIn.busy} onClick={onBack ?? skip}>
            {t(onBack ? 'common.recovery.back' : 'settings.account.gateSkip')}
          </Button>
        )}
      </section>
    </AppModalBlockedContext>
  );
}
