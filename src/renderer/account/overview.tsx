import type { AccountRecord } from '../../shared/account.ts';
import { useI18n } from '../i18n/index.ts';
import { type BalanceYuan, balanceText } from './balance.ts';

export function AccountOverview({ account, balanceYuan }: { account?: AccountRecord; balanceYuan: BalanceYuan }) {
  const { t } = useI18n();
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
