/*
 * Turns one `IdentitiesView` into two kinds of feedback: how a switch is going or why it failed,
 * and what is wrong with the identities as read. Both components derive their output from the view
 * and hand clicks back through callbacks, so the pane stays in charge of acting. While the view is
 * loading, the first shows a waiting text and the second renders nothing.
 */
import { describeOrgReasons } from '../../../shared/organizations/refusals.ts';
import { useI18n } from '../../i18n/index.ts';
import { useSettingsModal } from '../../settings/index.ts';
import { Banner, Button, LoadFailure } from '../../ui/index.ts';
import { accountPortConflictHint } from '../error-texts.ts';
import { Waiting } from '../waiting.tsx';
import { type IdentitiesView, mayAct, maySwitch, type SwitchRefusal } from './identities.ts';

interface NoticeProps {
  view: IdentitiesView;
  onRetry(): void;
  onBack(): void;
  onReview(): void;
}

/** What stands in the way of a switch, or came of the last one. */
export function SwitchNotice({ view, onRetry, onBack, onReview }: NoticeProps) {
  const { t, locale } = useI18n();
  const { identity, failedSwitch } = view;
  // The error code picks the text; a code without one falls back to `otherwise`, a key that is
  // translated here before it serves as the default.
  const errorText = (error: string | undefined, otherwise: string) =>
    t(`organization.switchErrors.${error}`, { defaultValue: t(otherwise) });
  // The most specific words win: reasons for a denied access, then the port hint, then the text
  // for the code. An empty `reasons` has length 0 and so falls through to the last two.
  const refusalText = ({ error, reasons, port }: SwitchRefusal) =>
    error === 'org-access-denied' && reasons?.length
      ? describeOrgReasons(reasons, t)
      : (accountPortConflictHint(locale, error, port) ?? errorText(error, 'organization.unconfirmed'));

  // A running switch is checked before the failure of the last one, so the recovery buttons give
  // way to the waiting text during a retry.
  if (view.action === 'switch') return <Waiting text={t('organization.switching')} />;
  if (view.loading) return <Waiting text={t('organization.loading')} />;
  if (failedSwitch) {
    return (
      <Banner tone="bad">
        {refusalText(failedSwitch.refusal)}
        <fieldset className="switch-recovery" aria-label={t('organization.recovery.label')}>
          <Button size="small" disabled={!maySwitch(view)} onClick={onRetry}>
            {t('organization.recovery.retry')}
          </Button>
          <Button size="small" kind="quiet" disabled={!mayAct(view)} onClick={onBack}>
            {t('organization.recovery.back')}
          </Button>
          <Button size="small" kind="quiet" disabled={!mayAct(view)} onClick={onReview}>
            {t('organization.recovery.review')}
          </Button>
        </fieldset>
      </Banner>
    );
  }
  return identity?.switchBlocked && <Banner>{errorText(identity.blockReason, 'organization.blocked')}</Banner>;
}

/** What is wrong with the identities themselves: not all could be read, or the current one no longer serves. */
export function StandingNotice({ view, onRead }: { view: IdentitiesView; onRead(): void }) {
  const { t } = useI18n();
  const { openSettings } = useSettingsModal();
  const { identity, orgs, invitations } = view;
  if (view.loading) return null;
  // Stays undefined for a personal identity or an unread list, hence the strict `=== false` below:
  // not knowing is no refusal.
  const access = orgs?.find(({ orgId }) => orgId === identity?.orgId)?.access;
  return (
    <>
      {access?.ok === false && (
        <Banner tone="warn">{t('organization.noAccess', { reasons: describeOrgReasons(access.reasons, t) })}</Banner>
      )}
      {view.signedOut ? (
        <Banner actions={<Button onClick={() => openSettings('account')}>{t('navigation.accountSignIn')}</Button>}>
          {t('organization.switchErrors.login-required')}
        </Banner>
      ) : (
        !(identity && orgs && invitations) && (
          <LoadFailure onRetry={() => mayAct(view) && onRead()}>{t('organization.unconfirmed')}</LoadFailure>
        )
      )}
    </>
  );
}
