/*
 * Lists the providers that offer a sign-in and runs one in a dialog. A press starts the sign-in at
 * once and passes it to `useOpening` as the subject that the dialog displays. This component owns
 * it from then on and has to end it, be it on closing or on unmounting.
 */
import { useEffect } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { BrandLogo, isVisibleProviderEntry, OAUTH_PROVIDERS } from '../../providers/index.ts';
import { Button } from '../../ui/index.ts';
import { useOpening } from '../use-opening.ts';
import { OAuthLoginModal } from './oauth-login-modal.tsx';
import { type ProviderSignIn, startProviderSignIn } from './provider-sign-in.ts';

const PLANS = OAUTH_PROVIDERS.filter(({ id }) => isVisibleProviderEntry(id));

/** The providers that take a subscription in place of a key. */
export function Subscriptions({ profile, onClosed }: { profile: string; onClosed(): void }) {
  const { t } = useI18n();
  const { opening, open, close } = useOpening<{ providerLabel: string; signIn: ProviderSignIn }>();
  const signIn = opening?.subject.signIn;
  // The effect does nothing but return `end` as its cleanup, which covers an unmount or a change
  // of sign-in without `onClose`. Being called twice does no harm, as `end` returns early the
  // second time.
  useEffect(() => signIn?.end, [signIn]);

  function onClose() {
    // Ending comes first, so a sign-in still under way is cancelled before the parent is told,
    // whatever its outcome.
    signIn?.end();
    close();
    onClosed();
  }
  // The buttons check `opening?.open` and not just `opening`, so a press starts nothing while a
  // dialog is open but works again once it is closed.
  return (
    <section className="key-section">
      <div>
        <h3>{t('providers.oauth.sectionTitle')}</h3>
        <p className="note soft">{t('providers.oauth.sectionHint')}</p>
      </div>
      <div className="cards">
        {PLANS.map(({ id, name, desc }) => (
          <div key={id} className="card ends">
            <BrandLogo provider={id} />
            <div className="fill">
              <h4>{name}</h4>
              <p className="note soft">{t(desc)}</p>
            </div>
            <Button
              aria-label={`${t('providers.oauth.signIn')} — ${name}`}
              onClick={() => opening?.open || open({ providerLabel: name, signIn: startProviderSignIn(id, profile) })}
            >
              {t('providers.oauth.signIn')}
            </Button>
          </div>
        ))}
      </div>
      {opening && <OAuthLoginModal key={opening.key} open={opening.open} {...opening.subject} onClose={onClose} />}
    </section>
  );
}
