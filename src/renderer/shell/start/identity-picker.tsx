/*
 * Draws the two views of an identity pick, both fed by the same `IdentityPick`. With a ticket, the
 * picker fills the window and passes the ticket and the personal way on to the account pane. An
 * unreadable pick gets a banner instead, which can read again or be dismissed.
 */
import { type IdentityPick, OrgIdentityPane } from '../../account/index.ts';
import { useI18n } from '../../i18n/index.ts';
import { Banner, Button, IconButton } from '../../ui/index.ts';
import { OstrelLogo } from './logo.tsx';

/**
 * Kept outside the component so that the ref stays the same function: a new one on each render
 * would pull the focus back to the heading. React may pass null on unmounting.
 */
const takeFocus = (heading: HTMLElement | null) => heading?.focus();

/** As whom to work after a sign-in, over the whole window. */
export function IdentityPicker({ pick: { ticket, error, continuePersonal } }: { pick: IdentityPick }) {
  const { t } = useI18n();
  if (!ticket) return null;
  return (
    <section className="screen identity-picker" aria-label={t('organization.pickTitle')}>
      <div className="column wide">
        <header>
          <OstrelLogo size={44} />
          <h1 tabIndex={-1} ref={takeFocus}>
            {t('organization.pickTitle')}
          </h1>
        </header>
        {error && <Banner tone="bad">{t(`organization.pick.${error}`)}</Banner>}
        <OrgIdentityPane selection={{ ticket, onContinue: continuePersonal }} />
      </div>
    </section>
  );
}

/** Covers nothing: a marker that stays damaged must not keep anybody from their work. */
export function UnreadPickBanner({ pick: { error, read, dismiss } }: { pick: IdentityPick }) {
  const { t } = useI18n();
  // Other errors are worded in the picker, above the choice.
  if (error !== 'unreadable') return null;
  return (
    <Banner
      tone="bad"
      className="unread-pick"
      actions={
        <>
          <Button size="small" onClick={read}>
            {t('organization.pick.retry')}
          </Button>
          <IconButton icon="close" label={t('common.close')} onClick={dismiss} />
        </>
      }
    >
      {t('organization.pick.unreadable')}
    </Banner>
  );
}
