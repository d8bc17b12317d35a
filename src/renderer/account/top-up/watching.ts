import type { PendingRechargeOrder } from '../../../shared/billing/records.ts';
import { isWorthAsking, startClock } from './pending-order.ts';

const POLL_MS = 4000;

interface Watcher {
  /** The code can't be paid any more; whether it was, the service hasn't said yet. */
  onRunOut(): void;
  /** "unknown": the service hasn't said for too long. */
  onSettled(outcome: 'credited' | 'expired' | 'unknown'): void;
  onTerms(supportsCancel: boolean): void;
}

export const hasRunOut = ({ expiresAt }: PendingRechargeOrder, now = Date.now()): boolean => now >= expiresAt;

/** Asks until the service says what became of the order, as long as that is worth it. A payment may be confirmed late. */
export function watchOrder(order: PendingRechargeOrder, { onRunOut, onSettled, onTerms }: Watcher): () => void {
  const now = startClock();
  let isOver = hasRunOut(order);

  async function ask(): Promise<void> {
    const reply = await window.ostrelAPI.rechargeWechatStatus(order.orderId).catch(() => undefined); // like no answer
    if (timers.length === 0) return;
    if (reply?.ok) onTerms(reply.supportsCancel);
    if (reply?.ok && reply.status === 'credited') settle('credited');
    else if (reply?.ok && reply.state === 'expired') settle('expired');
    else if (!isWorthAsking(order, now())) settle('unknown');
  }

  function lookAtClock(): void {
    if (isOver || !hasRunOut(order, now())) return;
    isOver = true;
    onRunOut();
    void ask();
  }

  function settle(outcome: Parameters<Watcher['onSettled']>[0]): void {
    stop();
    onSettled(outcome);
  }

  const timers = [setInterval(ask, POLL_MS), setInterval(lookAtClock, 1000)];
  const stop = (): void => timers.splice(0).forEach(clearInterval);
  void ask();
  return stop;
}
