import { useEffect, useRef, useState } from 'react';
import type { PendingRechargeOrder } from '../../../shared/billing/records.ts';
import { onWindowEvent, raise } from '../../window-events.ts';
import { cancelOrder } from './cancelling.ts';
import { createOrJoinRecharge } from './orders.ts';
import { clearPendingOrder, readPendingOrder } from './pending-order.ts';

const POLL_MS = 4000;

type Stage =
  | { at: 'choosing'; message?: string }
  | { at: 'creating' }
  | { at: 'paying'; order: PendingRechargeOrder }
  | { at: 'credited'; amountFen: number };

function storedStage(accountId: string): Stage {
  const order = readPendingOrder(accountId);
  return order ? { at: 'paying', order } : { at: 'choosing' };
}

/** The balance is read anew at once: the settings may be closed before the panel has finished. */
function credited({ amountFen }: PendingRechargeOrder): Stage {
  raise('balance:refresh');
  return { at: 'credited', amountFen };
}

/** The way of one top-up, from the amount to the money's arrival. */
export function useTopUp(accountId: string) {
  const [stage, setStage] = useState(() => storedStage(accountId));
  const [reused, setReused] = useState(false);
  const supportsCancel = useRef(false);
  const order = stage.at === 'paying' ? stage.order : undefined;

  useEffect(
    () =>
      onWindowEvent('quorvel:recharge-pending-saved', ({ detail }) => {
        if (detail.accountId === accountId) setStage({ at: 'paying', order: detail.order });
      }),
    [accountId],
  );

  useEffect(() => {
    if (!order) return;
    let watching = true;
    const end = (next: Stage) => {
      watching = false;
      clearPendingOrder(accountId);
      setStage(next);
    };
    const expire = () => end({ at: 'choosing', message: 'rechargeExpired' });
    const ask = () => window.ostrelAPI.rechargeWechatStatus(order.orderId).catch(() => undefined); // like no answer
    const poll = async () => {
      const reply = await ask();
      if (!watching || !reply?.ok) return;
      supportsCancel.current = reply.supportsCancel;
      if (reply.state === 'expired') expire();
      else if (reply.status === 'credited') end(credited(order));
    };
    /** Who paid in the last seconds must not be told to top up again. */
    const runOut = async () => {
      if (!watching || Date.now() < order.expiresAt) return;
      expire();
      const reply = await ask();
      if (!reply?.ok || reply.status !== 'credited') return;
      const paid = credited(order);
      setStage((now) => (now.at === 'choosing' ? paid : now));
    };
    void poll();
    const timers = [setInterval(poll, POLL_MS), setInterval(runOut, 1000)];
    return () => {
      watching = false;
      timers.forEach(clearInterval);
    };
  }, [accountId, order]);

  async function start(amountFen: number): Promise<void> {
    if (stage.at !== 'choosing') return;
    const stored = storedStage(accountId);
    setReused(false);
    if (stored.at === 'paying') return setStage(stored);
    setStage({ at: 'creating' });
    const created = await createOrJoinRecharge(accountId, amountFen);
    if ('error' in created) return setStage({ at: 'choosing', message: created.error });
    supportsCancel.current = created.supportsCancel;
    setReused(created.reused);
  }

  function discard(): void {
    if (!order) return;
    void cancelOrder(order, supportsCancel.current);
    clearPendingOrder(accountId);
    setStage({ at: 'choosing' });
  }

  return { stage, reused, start, discard };
}
