/*
 * Lists the top-ups of a period. The history is asked for without a range or page, then filtered
 * by `topUpsWithin` and cut into pages here, so changing the period or page needs no new request.
 * It is read again when the window gets focus, the page becomes visible or a balance refresh is
 * announced. Rows do more than display: each one drawn also follows up or clears the cancellation
 * mark of its order.
 */
import { type ReactNode, useEffect } from 'react';
import { type BillingDateRange, beijingTime } from '../../../shared/billing/days.ts';
import type { RechargeHistoryRecord } from '../../../shared/billing/records.ts';
import { useI18n } from '../../i18n/index.ts';
import { Badge, Table } from '../../ui/index.ts';
import { all, onWindowEvent } from '../../window-events.ts';
import { yuanText } from '../balance.ts';
import { clearCancelUnconfirmed, isCancelUnconfirmed } from '../top-up/cancel-marks.ts';
import { goOnCancelling } from '../top-up/cancelling.ts';
import { topUpsWithin } from './figures.ts';
import { LedgerAbsent, type Paging, Total, useLedger } from './ledger.tsx';

const BADGES = {
  credited: undefined,
  pending: 'statusPending',
  expired: 'statusExpired',
  refunded_partial: 'statusRefundedPartial',
  refunded_full: 'statusRefundedFull',
} as const;
/**
 * A status without an entry gets no sign: 20 yuan reads "+¥20.00" when credited, but "¥20.00"
 * while pending.
 */
const SIGNS: Record<string, string> = { credited: '+', refunded_full: '-' };

/**
 * Kept outside the component so that it stays the same function. `useLedger` reads whenever its
 * argument changes, and a function made during rendering would be a new one each time.
 */
const readHistory = () => window.ostrelAPI.billingHistory();

function Entry({ record: { id, channel, status, cancelledAt } }: { record: RechargeHistoryRecord }) {
  const { t } = useI18n();
  // Runs for the rows on the page shown, and again when a reload brings another status. A pending
  // order has its cancellation carried on; for any other status the unconfirmed mark is dropped.
  useEffect(() => {
    if (status === 'pending') goOnCancelling(id);
    else clearCancelUnconfirmed(id);
  }, [id, status]);
  // An expired order that carries a cancellation time is labelled as cancelled, not as expired.
  const badge = status === 'expired' && typeof cancelledAt === 'number' ? 'statusCancelled' : BADGES[status];
  return (
    <>
      {t(`settings.account.${channel === 'wechat' ? 'channelWechat' : 'channelCode'}`)}{' '}
      {badge && <Badge tone={status === 'pending' ? 'warn' : undefined}>{t(`settings.account.${badge}`)}</Badge>}
      {status === 'pending' && isCancelUnconfirmed(id) && (
        <p className="still-payable">{t('settings.account.rechargeCancelUnconfirmed')}</p>
      )}
    </>
  );
}

export interface LedgerProps extends Paging {
  range: BillingDateRange;
  pager(page: number, pages: number): ReactNode;
}

export function TopUps({ range, page, size, pager }: LedgerProps) {
  const { t } = useI18n();
  const { reply, reload } = useLedger(readHistory);
  // `all` joins the three subscriptions into one function, which the effect returns as its
  // cleanup. Hiding the page raises `visibilitychange` too, hence the look at `document.hidden`.
  useEffect(
    () =>
      all(
        onWindowEvent('focus', reload),
        onWindowEvent('balance:refresh', reload),
        onWindowEvent('visibilitychange', () => document.hidden || reload()),
      ),
    [reload],
  );
  // With no reply yet the error is undefined, which `LedgerAbsent` shows as loading; a failed
  // reply passes its error on.
  if (!reply?.ok) return <LedgerAbsent error={reply?.error} onRetry={reload} />;

  const { rows, creditedFen, hasUndated, refunded } = topUpsWithin(reply.records, range);
  if (rows.length === 0) return <p className="soft">{t('settings.account.billingEmptyRecharge')}</p>;
  const pages = Math.ceil(rows.length / size);
  // A reload can leave fewer rows than the page asked for needs. With 25 rows at 20 a page there
  // are 2 pages, so page 3 is shown as page 2, rows 20 to 24. The pager gets this corrected number
  // as well.
  const shown = Math.min(page, pages);
  return (
    <>
      <Total name={t('settings.account.billingCreditTotal')}>{yuanText(creditedFen / 100)}</Total>
      {hasUndated && <p className="soft">{t('settings.account.billingUndated')}</p>}
      <Table
        label={t('settings.account.billingTabRecharge')}
        rows={rows.slice((shown - 1) * size, shown * size)}
        rowKey={(row) => row.id}
        rowProps={({ status }) => (status === 'expired' || status === 'refunded_partial' ? { className: 'soft' } : {})}
        columns={[
          { head: t('settings.account.billingTime'), cell: (row) => <bdi>{beijingTime(row.createdAt) ?? '—'}</bdi> },
          { head: t('settings.account.billingChannel'), kind: 'fill', cell: (row) => <Entry record={row} /> },
          {
            head: t('settings.account.rechargeAmountLabel'),
            kind: 'num',
            cell: (row) => <bdi>{(SIGNS[row.status] ?? '') + yuanText(row.amountYuan)}</bdi>,
          },
        ]}
      />
      {refunded > 0 && <p className="soft">{t('settings.account.billingRefundedFootnote', { n: refunded })}</p>}
      {pager(shown, pages)}
    </>
  );
}
