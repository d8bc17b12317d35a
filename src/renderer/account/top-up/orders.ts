import { keepOrder } from './cancelling.ts';
import { isFen, qrImageSource, resolveExpiresAt, savePendingOrder } from './pending-order.ts';

type Creation = { error: 'rechargeBadAmount' | 'rechargeCreateFailed' } | { reused: boolean; supportsCancel: boolean };

const FAILED: Creation = { error: 'rechargeCreateFailed' };
const inFlight = new Map<string, Promise<Creation>>();

async function create(accountId: string, askedFen: number): Promise<Creation> {
  const reply = await window.ostrelAPI.rechargeWechatCreate(askedFen);
  if (!reply.ok) return reply.error === 'bad-amount' ? { error: 'rechargeBadAmount' } : FAILED;
  const { orderId, qrPngBase64, reused, supportsCancel } = reply;
  // An order from before may be over any amount: without the service's word none is shown.
  const amountFen = isFen(reply.amountFen) ? reply.amountFen : reused ? undefined : askedFen;
  if (!orderId || !qrPngBase64 || !qrImageSource(qrPngBase64) || !amountFen) return FAILED;
  const saved = savePendingOrder(accountId, { orderId, qrPngBase64, amountFen, expiresAt: resolveExpiresAt(reply) });
  keepOrder(orderId); // after it, or a kill in between would leave no trace of an order that was given up
  await saved;
  return { reused, supportsCancel };
}

/** One creation at a time for each account. The order is saved even if its panel has gone meanwhile. */
export function createOrJoinRecharge(accountId: string, amountFen: number): Promise<Creation> {
  const creation =
    inFlight.get(accountId) ??
    create(accountId, amountFen)
      .catch(() => FAILED) // a refused request reads like any failure
      .finally(() => inFlight.delete(accountId));
  inFlight.set(accountId, creation);
  return creation;
}
