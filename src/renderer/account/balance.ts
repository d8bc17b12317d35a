import { isRecord } from '../../shared/record.ts';

export const LOW_BALANCE_YUAN = 2;

/** Undefined while it isn't known yet, null when it could not be read. */
export type BalanceYuan = number | null | undefined;

const isAmount = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);

export const resolveLowBalanceYuan = (given: unknown) => (isAmount(given) && given > 0 ? given : LOW_BALANCE_YUAN);

export const balanceIn = (reply: unknown): number | null =>
  isRecord(reply) && reply.ok === true && isAmount(reply.balanceYuan) ? reply.balanceYuan : null;

/** A balance that can't be read is never reported as used up. */
export function balancePromptState(yuan: BalanceYuan, lowYuan = LOW_BALANCE_YUAN) {
  if (yuan === undefined) return 'loading';
  if (!isAmount(yuan)) return 'unavailable';
  return yuan <= 0 ? 'empty' : yuan < lowYuan ? 'low' : 'ok';
}

/** The rows of a ledger come as the service sent them, and may lack their amount. */
export const yuanText = (yuan: number) => (isAmount(yuan) ? `¥${yuan.toFixed(2).replace(/^-(0\.00)$/, '$1')}` : '—');

export function balanceText(yuan: BalanceYuan, t: (key: string) => string): string {
  if (yuan === undefined) return '…';
  return yuan === null ? t('settings.account.balanceUnavailable') : yuanText(yuan);
}
