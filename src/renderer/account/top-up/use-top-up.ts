/*
 * Holds the stage of one account's top-up and moves it on. `start` creates an order, but `paying`
 * is reached through the event that `savePendingOrder` raises, so that an order saved for another
 * panel shows here too. From then on `watchOrder` reports until the order settles or `discard`
 * gives it up.
 */
import { useEffect, useRef, useState } from 'react';
import type { PendingRechargeOrder } from '../../../shared/billing/records.ts';
import { onWindowEvent, raise } from '../../window-events.ts';
import { cancelOrder } from './cancelling.ts';
import { createOrJoinRecharge } from './orders.ts';
import { clearPendingOrder, readPendingOrder } from './pending-order.ts';
import { hasRunOut, watchOrder } from './watching.ts';

type Stage =
  | { at: 'choosing'; message?: string }
  | { at: 'creating' }
  | { at: 'paying'; order: PendingRechargeOrder }
  /** The code has run out, and the service hasn't said whether it was paid. */
  | { at: 'checking'; order: PendingRechargeOrder }
  | { at: 'credited'; amountFen: number };

function storedStage(accountId: string): Stage {
  const order = readPendingOrder(accountId);
  return order ? { at: hasRunOut(order) ? 'checking' : 'paying', order } : { at: 'choosing' };
}

/** The way of one top-up, from the amount to the money's arrival. */
export function useTopUp(accountId: string) {
  const [stage, setStage] = useState(() => storedStage(accountId));
  const [reused, setReused] = useState(false);
  const supportsCancel = useRef(false);
  // The same object in `paying` and `checking`, so the effect below doesn't start over when the
  // code runs out: the watch goes on and `isNews` stays true.
  const order = stage.at === 'paying' || stage.at === 'checking' ? stage.order : undefined;

  useEffect(
    () =>
      onWindowEvent('quorvel:recharge-pending-saved', ({ detail }) => {
        if (detail.accountId === accountId) setStage({ at: 'paying', order: detail.order });
      }),
    [accountId],
  );

  useEffect(() => {
    if (!order) return;
    /** Of a code that ran out before, the balance says enough. */
    const isNews = !hasRunOut(order);
    return watchOrder(order, {
      onTerms(canCancel) {
        supportsCancel.current = canCancel;
      },
      onRunOut: () => setStage({ at: 'checking', order }),
      onSettled(outcome) {
        clearPendingOrder(accountId);
        raise('balance:refresh'); // at once: the settings may be closed before the panel has finished
        // Asked before `isNews`: an unknown outcome is told even for an order whose code had run
        // out before.
        if (outcome === 'unknown') setStage({ at: 'choosing', message: 'rechargeUnconfirmed' });
        else if (!isNews) setStage({ at: 'choosing' });
        else if (outcome === 'expired') setStage({ at: 'choosing', message: 'rechargeExpired' });
        else setStage({ at: 'credited', amountFen: order.amountFen });
      },
    });
  }, [accountId, order]);

  async function start(amountFen: number): Promise<void> {
    if (stage.at !== 'choosing') return;
    // Read again, since an order may have been stored after this panel mounted. It is taken up in
    // place of creating a second one.
    const stored = storedStage(accountId);
    setReused(false);
    if (stored.at !== 'choosing') return setStage(stored);
    setStage({ at: 'creating' });
    const created = await createOrJoinRecharge(accountId, amountFen);
    if ('error' in created) return setStage({ at: 'choosing', message: created.error });
    supportsCancel.current = created.supportsCancel;
    setReused(created.reused);
  }

  function discard(): void {
    if (!order) return;
    // Before the stored order is cleared: the mark is set first, so that an end in between leaves
    // a trace of it.
    void cancelOrder(order, supportsCancel.current);
    clearPendingOrder(accountId);
    setStage({ at: 'choosing' });
  }

  return { stage, reused, start, discard };
}
