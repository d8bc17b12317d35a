/*
 * Draws the sign-in form while `signIn` holds what matters: phone, code, consent, errors, cooldown
 * and the running request are read from it, and both requests go through its `run`, as `send` from
 * the button in the code field and as `login` from the submit. The component itself keeps just two
 * facts that it asks of the bridge when it mounts, and each adds one note. While `asksConsent` is
 * set, a question stands beside the form and answers through `agree` or `decline`.
 */
import { useEffect, useState } from 'react';
import type { LoginEnding } from '../../shared/account.ts';
import { useI18n } from '../i18n/index.ts';
import { Banner, Check, Field, Form, InputGroup, SubmitButton, TryButton, usePlainDigits } from '../ui/index.ts';
import { ConsentConfirm, LegalLinks } from './consent.tsx';
import { signInErrorText } from './error-texts.ts';
import type { SignIn } from './use-sign-in.ts';
import './account.css';

interface SignInFormProps {
  signIn: SignIn;
  /** How it goes on after a sign-in. */
  note?: string;
  autoFocus?: boolean;
}

/** Phone number, code and consent: the same in the gate and in the account's pane. */
export function SignInForm({ signIn, note, autoFocus }: SignInFormProps) {
  const { t, locale } = useI18n();
  const { errors, busy, running, cooldown } = signIn;
  // The cooldown comes before `sent`: with 30 s to go the label is `resendIn` with 30 filled in,
  // at 0 it turns to `resend`, and `sendBtn` is left for a code that hasn't been sent yet.
  const sendLabel = cooldown > 0 ? 'resendIn' : signIn.sent ? 'resend' : 'sendBtn';
  // Not the whole condition: the button leaves it out while its own `send` runs, so that it shows
  // as busy then and not as disabled.
  const sendBarred = busy || cooldown > 0;
  const phone = usePlainDigits(signIn.phone, signIn.setPhone);
  const code = usePlainDigits(signIn.code, signIn.setCode);
  // Undefined until the bridge has answered, and also after a failed call, so no banner shows in
  // either case.
  const [ending, setEnding] = useState<LoginEnding>();
  const [isGuest, setIsGuest] = useState(false);
  // Asked once for each mount. The two calls don't wait for each other, and one that fails leaves
  // its state as it began.
  useEffect(() => {
    // Taken off the bridge object, so both have to work without `this`.
    const { authLoginEnding, dataRootStatus } = window.ostrelAPI;
    authLoginEnding().then(setEnding, () => {}); // the form works without either
    // A first sign-in takes over what was done before it: that lies in no guest's root.
    dataRootStatus()
      .then(({ kind }) => kind === 'guest')
      .then(setIsGuest, () => {});
  }, []);
  // The consent question is the form's sibling and not its child: React events from it don't
  // bubble into the form's `onSubmit`.
  return (
    <>
      <Form data-no-loss className="sign-in" onSubmit={() => signIn.run('login')}>
        {ending && (
          <Banner tone="warn">
            <p>{signInErrorText(locale, { error: ending })}</p>
            <p>{t('settings.account.restStopped')}</p>
          </Banner>
        )}
        <Field label={t('settings.account.phoneLabel')} error={errors.phone && signInErrorText(locale, errors.phone)}>
          <InputGroup
            start={<bdi className="soft">+86</bdi>}
            type="tel"
            inputMode="numeric"
            autoComplete="tel-national"
            autoFocus={autoFocus}
            data-private
            readOnly={busy}
            placeholder={t('settings.account.phonePlaceholder')}
            {...phone}
          />
        </Field>
        <Field label={t('settings.account.codeLabel')} error={errors.code && signInErrorText(locale, errors.code)}>
          <InputGroup
            className="num"
            inputMode="numeric"
            autoComplete="one-time-code"
            data-private
            readOnly={busy}
            placeholder={t('settings.account.codePlaceholder')}
            {...code}
            end={
              <TryButton
                kind="quiet"
                size="small"
                className="num"
                busy={running === 'send'}
                disabled={sendBarred && running !== 'send'}
                onTry={({ currentTarget }) => {
                  // Found through the button's parent, so `InputGroup` has to keep its input and
                  // `end` under one element. Otherwise the lookup gives nothing and the focus
                  // stays where it is.
                  currentTarget.parentElement?.querySelector('input')?.focus(); // the button is barred next
                  return signIn.run('send');
                }}
              >
                {t(`settings.account.${sendLabel}`, { s: cooldown })}
              </TryButton>
            }
          />
        </Field>
        {/* biome-ignore lint/a11y/noLabelWithoutControl: `Check` is the control. */}
        <label className="consent">
          <Check checked={signIn.consent} disabled={busy} onChange={signIn.setConsent} />
          <span className="soft">
            {t('settings.account.consentPrefix')}
            <LegalLinks />
          </span>
        </label>
        {isGuest && <p className="note">{t('settings.account.guestStays')}</p>}
        <SubmitButton size="large" busy={running === 'login' || !!signIn.relaunch} disabled={running === 'send'}>
          {t('settings.account.verifyBtn')}
        </SubmitButton>
        {note && <p role="status">{note}</p>}
        <p className="note soft">{t('settings.account.privacyNote')}</p>
        <p className="note soft">{t('settings.account.minorsNote')}</p>
      </Form>
      {signIn.asksConsent && <ConsentConfirm onAgree={signIn.agree} onCancel={signIn.decline} />}
    </>
  );
}
