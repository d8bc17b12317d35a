/*
 * Turns billing numbers into the text that the ledgers print, and cuts the top-up history down to
 * a period with its sums.
 */
import { type BillingDateRange, beijingDay } from '../../../shared/billing/days.ts';
import type { RechargeHistoryRecord } from '../../../shared/billing/records.ts';

export function tokenCount(count: number): string {
  if (count >= 1e6) return `${(count / 1e6).toFixed(2)}M`;
  return count >= 1000 ? `${(count / 1000).toFixed(1)}K` : String(count);
}

/** The service's exact text counts; the number only stands in for it. */
export function costText(exact: string | undefined, yuan = Number.NaN): string {
  const isExact = exact !== undefined && /^-?\d+\.\d{6}$/.test(exact);
  if (!isExact && !Number.isFinite(yuan)) return '—';
  // Exact text loses at most four trailing zeros, so two decimals remain: "1.234500" becomes
  // "1.2345" and "10.000000" becomes "10.00". A plain number below 0.01 gets six decimals, or
  // 0.004 would read as nothing.
  const digits = isExact ? exact.replace(/0{1,4}$/, '') : yuan.toFixed(yuan === 0 || Math.abs(yuan) >= 0.01 ? 2 : 6);
  return `¥${digits.replace(/^-(0\.0+)$/, '$1')}`;
}

/** Records without a date are listed in every range, and count in none. */
export function topUpsWithin(records: RechargeHistoryRecord[], { from, to }: BillingDateRange) {
  const rows = records.filter(({ createdAt }) => {
    const day = beijingDay(createdAt);
    return !day || (day >= from && day <= to);
  });
  const dated = rows.filter(({ createdAt }) => beijingDay(createdAt));
  const credited = dated.filter(({ status }) => status === 'credited');
  // Each amount is rounded to whole fen before adding, so 0.1 and 0.2 give 10 + 20 = 30. One
  // missing amount turns the sum into NaN, which is shown as a dash.
  return {
    rows,
    creditedFen: credited.reduce((fen, { amountYuan }) => fen + Math.round((amountYuan ?? Number.NaN) * 100), 0),
    hasUndated: dated.length < rows.length,
    refunded: rows.filter(({ status }) => status === 'refunded_full' || status === 'refunded_partial').length,
  };
}
