/*
 * Leads through one top-up and shows what fits the stage that `useTopUp` reports: the amounts, a
 * wait, the code to pay or the credited sum. The ways out of a running payment (back, history,
 * cancel, closing the settings) meet in `leaving`, which opens the question and holds what to do
 * after a yes. Only that yes gives the order up; without a code on show, back and history go at
 * once. After a credit the panel returns by itself.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { useI18n } from '../../i18n/index.ts';
import { PaneHeading, useSettingsCloseGuard } from '../../settings/index.ts';
import { Banner, Button, Check, ConfirmDialog, Spinner } from '../../ui/index.ts';
import { type BalanceYuan, balanceText } from '../balance.ts';
import { LegalLinks } from '../consent.tsx';
import { Amounts } from './amounts.tsx';
import { Payment } from './payment.tsx';
import { useTopUp } from './use-top-up.ts';

const CREDITED_HOLD_MS = 1500;

interface TopUpProps {
  accountId: string;
  balanceYuan: BalanceYuan;
  onBack(): void;
  onHistory(): void;
}

export function TopUp({ accountId, balanceYuan, onBack, onHistory }: TopUpProps) {
  const { t } = useI18n();
  const { stage, reused, start, discard } = useTopUp(accountId);
  const [agreed, setAgreed] = useState(false);
  // Wrapped in an object because a bare function given to `setLeaving` would be run by React as an
  // updater.
  const [leaving, setLeaving] = useState<{ proceed(): void }>();
  const paying = stage.at === 'paying';
  // During `checking` it goes without a question: the order stays stored, and the next mount takes
  // it up again. The cancel button of that stage asks by itself, as it does give the order up.
  const leave = (proceed: () => void) => (paying ? setLeaving({ proceed }) : proceed());
  const isOpen = paying || stage.at === 'checking';
  // Set while rendering, so React renders again before the outdated question is shown. The test on
  // `leaving` ends it after one round.
  if (leaving && !isOpen) setLeaving(undefined); // paid or expired under the question

  const { setInterceptor } = useSettingsCloseGuard();
  // Holds the closing of the settings only while a code is on show. The cleanup takes the
  // interceptor out as soon as that ends or the panel goes, or the question would come up for an
  // order that is no longer open.
  useEffect(() => {
    if (!paying) return;
    setInterceptor((proceed) => {
      setLeaving({ proceed });
      return true;
    });
    return () => setInterceptor();
  }, [paying, setInterceptor]);

  // Calls the newest `onBack` without being a dependency. As one, a parent that passes a new
  // function with each render would start the 1500 ms over every time.
  const finish = useEffectEvent(onBack);
  useEffect(() => {
    if (stage.at !== 'credited') return;
    const timer = setTimeout(() => finish(), CREDITED_HOLD_MS);
    return () => clearTimeout(timer);
  }, [stage.at]);

  return (
    <div className="money-view">
      <PaneHeading
        title={t('settings.account.rechargeTitle')}
        back={{ label: `‹ ${t('settings.account.rechargeBack')}`, onClick: () => leave(onBack) }}
      />
      <div className="ends">
        <span className="soft">{t('settings.account.rechargeBalance')}</span>
        <strong className="fill">
          <bdi className="num">{balanceText(balanceYuan, t)}</bdi>
        </strong>
        <Button size="small" onClick={() => leave(onHistory)}>
          {t('settings.account.rechargeSeeBills')}
        </Button>
      </div>
      <div>
        <h4>{t('settings.account.rechargeByWechat')}</h4>
        <p className="soft">{t('settings.account.rechargeSteps')}</p>
      </div>
      <label className="tick" htmlFor="top-up-consent">
        <Check id="top-up-consent" checked={agreed} disabled={stage.at !== 'choosing'} onChange={setAgreed} />
        <span>
          {t('settings.account.rechargeConsentPrefix')}
          <LegalLinks />
        </span>
      </label>
      {stage.at === 'choosing' && <Amounts agreed={agreed} onStart={start} />}
      {stage.at === 'choosing' && stage.message && (
        <Banner tone="warn">{t(`settings.account.${stage.message}`)}</Banner>
      )}
      {(stage.at === 'creating' || stage.at === 'checking') && (
        <div className="money-line">
          <p className="money-line soft" role="status">
            <Spinner />
            {t(`settings.account.${stage.at === 'creating' ? 'rechargeCreating' : 'rechargeChecking'}`)}
          </p>
          {stage.at === 'checking' && (
            <Button onClick={() => setLeaving({ proceed: onBack })}>{t('settings.account.rechargeCancelPay')}</Button>
          )}
        </div>
      )}
      {paying && <Payment order={stage.order} reused={reused} onCancel={() => leave(onBack)} />}
      {stage.at === 'credited' && (
        <Banner tone="ok" actions={<Button onClick={onBack}>{t('settings.account.rechargeToAccount')}</Button>}>
          {t('settings.account.rechargeCreditedShort', { yuan: (stage.amountFen / 100).toFixed(2) })}
        </Banner>
      )}
      <p className="soft">{t('settings.account.rechargePrepayNote')}</p>
      <div>
        <h4>{t('settings.account.rechargeEnterprise')}</h4>
        <p className="soft">{t('settings.account.rechargeEnterpriseHint')}</p>
      </div>
      <ConfirmDialog
        open={leaving !== undefined}
        danger
        title={t('settings.account.rechargeDiscardTitle')}
        confirmLabel={t('settings.account.rechargeDiscardConfirm')}
        cancelLabel={t('settings.account.rechargeDiscardCancel')}
        onCancel={() => setLeaving(undefined)}
        onConfirm={() => {
          // Before `proceed`, which may take this panel away. `discard` also moves the stage to
          // `choosing`, and by that the next render clears `leaving` and closes the question.
          discard();
          leaving?.proceed();
        }}
      >
        {t('settings.account.rechargeDiscardBody')}
      </ConfirmDialog>
    </div>
  );
}
