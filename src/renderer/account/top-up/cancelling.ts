import type { PendingRechargeOrder } from '../../../shared/billing/records.ts';
import { pause } from '../../pause.ts';
import { raise } from '../../window-events.ts';
import { clearCancelUnconfirmed, isKnownGivenUp, markCancelUnconfirmed } from './cancel-marks.ts';
import { EXPIRE_SEC, isWorthAsking, startClock } from './pending-order.ts';

type GivenUp = Pick<PendingRechargeOrder, 'orderId' | 'expiresAt'>;

const ASK_AGAIN_MS = 4000;
const LONGEST_PAUSE_MS = 60_000;
const CLOSED = ['expired', 'credited'];

/** The orders that are being closed. */
const closing = new Set<string>();

/**
 * Asks until the service has closed the order, as long as that is worth it. Until then it may take money, so the warning
 * stands; it is set first, so that it also holds if the application ends before the answer.
 */
export async function cancelOrder({ orderId, expiresAt }: GivenUp, supportsCancel: boolean): Promise<void> {
  markCancelUnconfirmed(orderId);
  if (!supportsCancel || closing.has(orderId)) return;
  closing.add(orderId);
  const now = startClock();
  while (closing.has(orderId)) {
    const retryAfterMs = await askToClose(orderId);
    if (!closing.has(orderId)) return;
    if (retryAfterMs === 'never') closing.delete(orderId);
    else if (retryAfterMs === 'closed' || !isWorthAsking({ expiresAt }, now())) settle(orderId);
    else await pause(Math.min(retryAfterMs, LONGEST_PAUSE_MS));
  }
}

/** For an open order that was given up before the application ended: nobody else would ask on. */
export function goOnCancelling(orderId: string): void {
  if (isKnownGivenUp(orderId)) void cancelOrder({ orderId, expiresAt: Date.now() + EXPIRE_SEC * 1000 }, true);
}

/** The user is shown the order's code again, to pay it. */
export function keepOrder(orderId: string): void {
  closing.delete(orderId);
  clearCancelUnconfirmed(orderId);
}

/** When to ask again, unless there is no need or no use. */
async function askToClose(orderId: string): Promise<number | 'closed' | 'never'> {
  const reply = await window.ostrelAPI.rechargeWechatCancel(orderId).catch(() => undefined); // like no answer
  if (!reply) return ASK_AGAIN_MS;
  if (!reply.ok) {
    if (reply.error === 'order-not-found') return 'closed';
    return reply.error === 'cancel-endpoint-missing' ? 'never' : ASK_AGAIN_MS;
  }
  const { state, retryAfterMs = 0 } = reply;
  const isOpen = state === 'pending' || (retryAfterMs > 0 && !CLOSED.includes(state ?? ''));
  if (!isOpen) return 'closed';
  return retryAfterMs > 0 ? retryAfterMs : ASK_AGAIN_MS;
}

/** It may have been paid before it was closed, and nobody watches it any more. */
function settle(orderId: string): void {
  keepOrder(orderId);
  raise('balance:refresh');
}
