import type { OrderTerms, PendingRechargeOrder } from '../../../shared/billing/records.ts';
import { isRecord } from '../../../shared/record.ts';
import { keepLastingItem } from '../../lasting-items.ts';
import { readItem } from '../../storage.ts';
import { raise } from '../../window-events.ts';

/** How long a code can be paid, unless the service says otherwise. */
export const EXPIRE_SEC = 300;
const SKEW_SANITY_MS = 86_400_000;
const PENDING_ORDER_KEY_PREFIX = 'quorvel.recharge.pending.v1.';

export const isFen = (value: unknown): value is number => Number.isInteger(value) && Number(value) > 0;

/** The code as a picture's address. One that would be fetched from somewhere is refused. */
export function qrImageSource(code: unknown): string | undefined {
  if (typeof code !== 'string') return undefined;
  if (code.startsWith('data:image/')) return code;
  return /^[A-Za-z0-9+/\r\n]+={0,2}\s*$/.test(code) ? `data:image/png;base64,${code}` : undefined;
}

/** What the service says is left, counted on this machine's clock: the two may be hours apart. */
export function resolveExpiresAt({ expiresAt, serverNow }: Partial<OrderTerms>, now = Date.now()): number {
  const left = (expiresAt ?? Number.NaN) - (serverNow ?? now);
  return now + (Number.isFinite(left) && left <= SKEW_SANITY_MS ? left : EXPIRE_SEC * 1000);
}

/** So long after its code has run out, the balance says more of an order than a service that doesn't answer. */
const WORTH_ASKING_MS = 5 * 60_000;

export const isWorthAsking = ({ expiresAt }: Pick<PendingRechargeOrder, 'expiresAt'>, now = Date.now()): boolean =>
  now < expiresAt + WORTH_ASKING_MS;

/** Goes on evenly from now, though the computer's clock may be set meanwhile: nobody is to lose sight of a payment. */
export function startClock(): () => number {
  const begun = Date.now() - performance.now();
  return () => begun + performance.now();
}

/** Also one whose code has run out: it may have been paid. */
const isOpen = (order: unknown): order is PendingRechargeOrder =>
  isRecord(order) &&
  typeof order.orderId === 'string' &&
  order.orderId !== '' &&
  qrImageSource(order.qrPngBase64) !== undefined &&
  isFen(order.amountFen) &&
  typeof order.expiresAt === 'number' &&
  isWorthAsking({ expiresAt: order.expiresAt });

const keep = (accountId: string, order: string | null) =>
  keepLastingItem(PENDING_ORDER_KEY_PREFIX + accountId, order).catch((error) =>
    console.error('[pending-order] not kept', error),
  );

export const clearPendingOrder = (accountId: string): void => void keep(accountId, null);

/** The order whose fate the account's panel doesn't know yet. */
export function readPendingOrder(accountId: string): PendingRechargeOrder | undefined {
  const stored = readItem(PENDING_ORDER_KEY_PREFIX + accountId);
  if (stored === null) return undefined;
  try {
    const order: unknown = JSON.parse(stored);
    if (isOpen(order)) return order;
  } catch {
    // Damaged: it goes like one that has expired.
  }
  clearPendingOrder(accountId);
  return undefined;
}

/**
 * A code is shown only once its order would outlive a kill. The event reaches the account's panel even where nothing
 * can be stored.
 */
export async function savePendingOrder(accountId: string, order: PendingRechargeOrder): Promise<void> {
  await keep(accountId, JSON.stringify(order));
  raise('quorvel:recharge-pending-saved', { accountId, order });
}
