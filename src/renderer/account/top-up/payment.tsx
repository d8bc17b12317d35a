/*
 * Shows an open order's code, its amount and the time that is left, ticking once a second. It
 * decides nothing about the order: at 0:00 the countdown just stands still until the parent passes
 * on to another stage, and the button only calls `onCancel`.
 */
import { useEffect, useRef, useState } from 'react';
import type { PendingRechargeOrder } from '../../../shared/billing/records.ts';
import { useI18n } from '../../i18n/index.ts';
import { Banner, Button, useLostFocus } from '../../ui/index.ts';
import { yuanText } from '../balance.ts';
import { qrImageSource, startClock } from './pending-order.ts';

export function Payment({
  order,
  reused,
  onCancel,
}: {
  order: PendingRechargeOrder;
  reused: boolean;
  onCancel(): void;
}) {
  const { t } = useI18n();
  // Passed uncalled, so React runs `startClock` once and keeps the function it returns. With
  // `startClock()` React would call that clock and keep a number.
  const [clock] = useState(startClock);
  const [now, setNow] = useState(clock);
  useEffect(() => {
    const timer = setInterval(() => setNow(clock()), 1000);
    return () => clearInterval(timer);
  }, [clock]);
  const cancel = useRef<HTMLButtonElement>(null);
  useLostFocus(() => cancel.current);
  // Rounded up, so 0:00 appears only when nothing is left: 61,200 ms give 62 and read 1:02. Past
  // the end it stays at 0.
  const left = Math.max(0, Math.ceil((order.expiresAt - now) / 1000));
  const time = `${Math.floor(left / 60)}:${String(left % 60).padStart(2, '0')}`;
  const yuan = order.amountFen / 100;
  return (
    <>
      {reused && <Banner tone="warn">{t('settings.account.rechargeReusedOrder', { yuan: yuan.toFixed(2) })}</Banner>}
      <div className="card payment">
        <span className="qr">
          <img src={qrImageSource(order.qrPngBase64)} width={150} height={150} alt={t('settings.account.rechargeQr')} />
        </span>
        <div>
          <span className="soft">{t('settings.account.rechargeWechatPay')}</span>
          <bdi className="money">{yuanText(yuan)}</bdi>
          <span>{t('settings.account.rechargeScanHint')}</span>
          <span className="soft num">{t('settings.account.rechargeCountdown', { time })}</span>
          <Button ref={cancel} onClick={onCancel}>
            {t('settings.account.rechargeCancelPay')}
          </Button>
        </div>
      </div>
    </>
  );
}
