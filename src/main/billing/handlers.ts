import type { billingChannels } from '../../bridge/channels/billing.ts';
import type { Handlers } from '../../bridge/index.ts';
import { BILLING_TIME_ZONE, billingRangeError } from '../../shared/billing/days.ts';
import type { BillingReply, OrderTerms, RechargeHistoryRecord, UsageDetailRow } from '../../shared/billing/records.ts';
import { ifText, isRecord, listOf } from '../../shared/record.ts';
import type { AccountCall, AccountCallResult } from '../cloud/index.ts';

const RECHARGE_CANCEL_ENDPOINT_TAG = 'recharge-cancel';
const ORDERS = '/billing/recharge/wechat';

type Data = AccountCallResult['data'];

const number = (value: unknown) => (typeof value === 'number' ? value : undefined);
const orderPath = (orderId: string) => `${ORDERS}/${encodeURIComponent(orderId)}`;

const orderTerms = (data: Data): OrderTerms => ({
  expiresAt: number(data.expiresAt),
  serverNow: number(data.serverNow),
  supportsCancel: listOf(data.caps).includes(RECHARGE_CANCEL_ENDPOINT_TAG),
});

/** The service writes null for what it doesn't know, which the page takes for missing. */
const ledgerOf = <Row>(rows: unknown) =>
  listOf(rows)
    .filter(isRecord)
    .map((row) => Object.fromEntries(Object.entries(row).filter(([, value]) => value !== null)) as Row);

const answer = <Fields>({ data, error }: AccountCallResult, read: (data: Data) => Fields): BillingReply<Fields> =>
  error === undefined ? { ok: true, ...read(data) } : { ok: false, error };

/** Nothing is kept and nothing is repeated here: the page polls and retries. */
export const createBillingHandlers = (call: AccountCall) =>
  ({
    'billing-balance': async () =>
      answer(await call('/billing/balance'), (data) => ({
        balanceYuan: number(data.balanceYuan),
        lowBalanceYuan: number(data.lowBalanceYuan),
      })),

    'billing-history': async () =>
      answer(await call('/billing/history'), (data) => ({ records: ledgerOf<RechargeHistoryRecord>(data.records) })),

    'billing-usage': async () =>
      answer(await call('/billing/usage'), (data) => ({
        models: listOf(data.models),
        totalYuan: Number(data.totalYuan ?? 0),
      })),

    async 'billing-usage-detail'(limit, offset, range) {
      const error = billingRangeError(range);
      if (error) return { ok: false, error };
      const query = new URLSearchParams({
        limit: String(limit ?? 100),
        offset: String(offset ?? 0),
        ...(range && { from: range.from, to: range.to, timeZone: BILLING_TIME_ZONE }),
      });
      return answer(await call(`/billing/usage/detail?${query}`), (data) => ({
        rows: ledgerOf<UsageDetailRow>(data.rows),
        total: Number(data.total ?? 0),
        totalTokens: Number(data.totalTokens ?? 0),
        totalPriceYuan: Number(data.totalPriceYuan ?? data.totalCostYuan ?? 0),
        totalPriceYuanExact: ifText(data.totalPriceYuanExact),
      }));
    },

    'recharge-wechat-create': async (amountFen) =>
      answer(await call(ORDERS, { method: 'POST', body: { amountFen } }), (data) => ({
        orderId: ifText(data.orderId),
        qrPngBase64: ifText(data.qrPngBase64),
        amountFen: number(data.amountFen),
        reused: data.reused === true,
        ...orderTerms(data),
      })),

    'recharge-wechat-status': async (orderId) =>
      answer(await call(orderPath(orderId)), (data) => {
        const state = ifText(data.state ?? data.status);
        return {
          status: state === 'credited' ? ('credited' as const) : ('pending' as const),
          state,
          cancelledAt: data.cancelledAt === null ? null : number(data.cancelledAt),
          ...orderTerms(data),
        };
      }),

    async 'recharge-wechat-cancel'(orderId) {
      const reply = await call(`${orderPath(orderId)}/cancel`, { method: 'POST' });
      if (reply.status === 404) {
        // Only the first proves that nothing can be paid any more.
        const isKnownEndpoint = reply.data.endpoint === RECHARGE_CANCEL_ENDPOINT_TAG;
        return { ok: false, error: isKnownEndpoint ? 'order-not-found' : 'cancel-endpoint-missing' };
      }
      return answer(reply, (data) => ({ state: ifText(data.state), retryAfterMs: number(data.retryAfterMs) }));
    },
  }) satisfies Handlers<typeof billingChannels>;
