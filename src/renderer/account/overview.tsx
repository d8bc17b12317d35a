/*
 * Lists phone number, balance, billing and the count of bound installs, and keeps an eye on an
 * order still pending for the account. Opening the top-up or the bills is left to the callbacks.
 * When the watched order settles, a window event asks for a fresh balance, so the new amount
 * arrives through props and not from here.
 */
import { useEffect } from 'react';
import type { AccountRecord } from '../../shared/account.ts';
import { useI18n } from '../i18n/index.ts';
import { Button } from '../ui/index.ts';
import { raise } from '../window-events.ts';
import { type BalanceYuan, balanceText } from './balance.ts';
import { readPendingOrder } from './top-up/pending-order.ts';
import { watchOrder } from './top-up/watching.ts';

interface OverviewProps {
  account?: AccountRecord;
  balanceYuan: BalanceYuan;
  onTopUp(): void;
  onBills(): void;
}

export function AccountOverview({ account, balanceYuan, onTopUp, onBills }: OverviewProps) {
  const { t } = useI18n();
  const accountId = account?.accountId;

  // A code may be paid after one has left it: the money is seen here too.
  useEffect(() => {
    // Without an account there is nothing to look up, and the effect ends without a watch.
    const order = accountId && readPendingOrder(String(accountId));
    if (!order) return;
    const nothing = () => {};
    // The returned function ends the watch when the overview goes or the account changes. Only the
    // settling matters here; the other two outcomes are passed over in silence.
    return watchOrder(order, { onRunOut: nothing, onTerms: nothing, onSettled: () => raise('balance:refresh') });
  }, [accountId]);

  // While the account is missing, the phone stays blank and the installs count as 0.
  return (
    <section className="list" aria-label={t('settings.account.overviewTitle')}>
      <div className="row still">
        <span className="fill soft">{t('settings.account.phoneLabel')}</span>
        <bdi className="num" data-private>
          {account?.phone}
        </bdi>
      </div>
      <div className="row still balance-row">
        <span className="fill soft">{t('settings.account.balanceLabel')}</span>
        <bdi className="money">{balanceText(balanceYuan, t)}</bdi>
        <Button kind="primary" onClick={onTopUp}>
          {t('settings.account.rechargeBtn')}
        </Button>
      </div>
      <div className="row still">
        <span className="fill soft">{t('settings.account.billingLabel')}</span>
        <Button onClick={onBills}>{t('settings.account.billingEntry')}</Button>
      </div>
      <div className="row still">
        <span className="fill soft">{t('settings.account.boundInstalls')}</span>
        <span className="num">
          {t('settings.account.boundInstallsCount', { count: account?.installs?.length ?? 0 })}
        </span>
      </div>
    </section>
  );
}
