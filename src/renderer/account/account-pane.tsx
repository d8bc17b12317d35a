import { useEffect, useState } from 'react';
import { useI18n } from '../i18n/index.ts';
import { PaneHeading, useRequestedAccountView } from '../settings/index.ts';
import { Banner, LoadFailure } from '../ui/index.ts';
import { useAccountRead } from './account-store.ts';
import { Bills } from './bills/bills.tsx';
import { OrganizationBlock } from './organization-block.tsx';
import { AccountOverview } from './overview.tsx';
import { SignInAgain } from './sign-in-again.tsx';
import { SignInForm } from './sign-in-form.tsx';
import { TopUp } from './top-up/top-up.tsx';
import { useLeaving } from './use-leaving.ts';
import { useSignIn } from './use-sign-in.ts';
import { Waiting } from './waiting.tsx';
import { WaysOut } from './ways-out.tsx';
import './account.css';

type View = 'account' | 'recharge' | 'history';

/** The settings' section "account". */
export function AccountPane() {
  const { t } = useI18n();
  const { identity, organizationName, status, balanceYuan, accountId, refresh } = useAccountRead();
  const signIn = useSignIn();
  const leaving = useLeaving();

  const requested = useRequestedAccountView();
  const [chosen, setChosen] = useState<{ view: View; openSeq: number }>();
  // A new request from outside overrules what was chosen here.
  const view = chosen?.openSeq === requested.openSeq ? chosen.view : (requested.accountView ?? 'account');
  const show = (next: View) => () => setChosen({ view: next, openSeq: requested.openSeq });

  // Whoever comes, or comes back to the account, sees what it holds now. The store's own first read isn't repeated.
  const [mayBeOld, setMayBeOld] = useState(status !== undefined);
  if (view !== 'account' && !mayBeOld) setMayBeOld(true);
  useEffect(() => {
    if (mayBeOld && view === 'account') refresh();
  }, [mayBeOld, view, refresh]);

  const relaunch =
    signIn.relaunch ?? leaving.relaunch ?? (status?.relaunching ? 'settings.account.restartRelaunching' : undefined);
  if (relaunch) return <Waiting text={t(relaunch)} />;
  if (status?.signInAgain) return <SignInAgain leaving={leaving} />;
  if (identity?.kind === 'org') return <OrganizationBlock name={organizationName} />;
  if (!status) return <Waiting text={t('common.loading')} />;
  if (!status.available && !status.error) return <p className="soft">{t('settings.account.serviceUnavailable')}</p>;

  // They stay while the status can't be read: somebody may be paying.
  if (accountId && view === 'history') return <Bills key={accountId} onBack={show('account')} />;
  if (accountId && view === 'recharge') {
    return (
      <TopUp
        key={accountId}
        accountId={accountId}
        balanceYuan={balanceYuan}
        onBack={show('account')}
        onHistory={show('history')}
      />
    );
  }

  const mustRestart = status.error === 'restart-required';
  const message = leaving.message ?? (mustRestart ? 'settings.account.restartRequired' : undefined);
  // While a sign-in runs the status can't be read; that must not take the form away, nor what it says afterwards.
  const unknown = status.error && !mustRestart && !signIn.busy && !signIn.errors.code;
  return (
    <>
      {message && <Banner tone="warn">{t(message)}</Banner>}
      {status.loggedIn ? (
        <>
          <PaneHeading title={t('settings.account.overviewTitle')} />
          <AccountOverview
            account={status.account}
            balanceYuan={balanceYuan}
            onTopUp={show('recharge')}
            onBills={show('history')}
          />
          <WaysOut leaving={leaving} canDelete />
        </>
      ) : unknown ? (
        <>
          <LoadFailure onRetry={refresh}>{t('settings.account.statusLoadFailed')}</LoadFailure>
          {/* Signing out doesn't need the service, whatever it says */}
          <WaysOut leaving={leaving} canDelete={false} />
        </>
      ) : (
        <>
          <h3 className="sign-in-title">{t('settings.account.title')}</h3>
          <SignInForm signIn={signIn} autoFocus />
        </>
      )}
    </>
  );
}
