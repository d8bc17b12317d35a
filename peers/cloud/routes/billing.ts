import { randomInt, randomUUID } from 'node:crypto';
import { qrPng } from '../qr-png.ts';
import type { Account, Order, Records, Usage } from '../records.ts';
import { type Routes, refuse, signedIn } from '../route.ts';

const ORDER_LIFE_MS = 300_000;
const caps = ['recharge-cancel'];

const now = (records: Records) => Date.now() + records.clockShiftMs;
const stateOf = (order: Order, records: Records) =>
  order.paid ? 'credited' : order.cancelledAt || now(records) >= order.expiresAt ? 'expired' : 'pending';
/** As it is written into a reply. */
const sentId = (id: string, { numbersAsOrderIds }: Records) => (numbersAsOrderIds ? JSON.rawJSON(id) : id);
const own = <Row extends { accountId: string }>(rows: Row[], { accountId }: Account) =>
  rows.filter((row) => row.accountId === accountId);
const sum = <Row>(rows: Row[], amount: (row: Row) => number) => rows.reduce((total, row) => total + amount(row), 0);
const cost = (rows: Usage[]) => sum(rows, (row) => row.microYuan) / 1e6;

export function balanceOf(records: Records, account: Account): number {
  const paidFen = sum(own(records.orders, account), (order) => (order.paid ? order.amountFen : 0));
  return paidFen / 100 - cost(own(records.usage, account));
}

export const billingRoutes: Routes = {
  'GET /billing/balance': signedIn(({ records, account }) => ({
    body: { balanceYuan: balanceOf(records, account), lowBalanceYuan: 2 },
  })),

  'GET /billing/history': signedIn(({ records, account }) => {
    const rows = own(records.orders, account).map((order) => {
      const { id, cancelledAt, createdAt, amountFen } = order;
      return {
        id: sentId(id, records),
        channel: 'wechat',
        status: stateOf(order, records),
        cancelledAt,
        amountYuan: amountFen / 100,
        createdAt,
      };
    });
    return { body: { records: rows.reverse() } };
  }),

  'GET /billing/usage': signedIn(({ records, account }) => {
    const usage = own(records.usage, account);
    const models = [...Map.groupBy(usage, (row) => row.model)].map(([model, rows]) => ({
      model,
      costYuan: cost(rows),
    }));
    return { body: { models, totalYuan: cost(usage) } };
  }),

  'GET /billing/usage/detail': signedIn(({ records, account, query }) => {
    const from = Date.parse(`${query.get('from') ?? '1970-01-01'}T00:00:00.000+08:00`);
    const to = Date.parse(`${query.get('to') ?? '9999-01-01'}T23:59:59.999+08:00`);
    const usage = own(records.usage, account).filter(({ occurredAt }) => occurredAt >= from && occurredAt <= to);
    const offset = Number(query.get('offset'));
    const rows = usage
      .toReversed()
      .slice(offset, offset + Number(query.get('limit') ?? 100))
      .map(({ accountId: _, microYuan, ...row }) => ({
        ...row,
        costYuan: microYuan / 1e6,
        costYuanExact: (microYuan / 1e6).toFixed(6),
      }));
    const totalTokens = sum(usage, (row) => row.promptTokens + row.completionTokens);
    const price = cost(usage);
    return {
      body: { rows, total: usage.length, totalTokens, totalPriceYuan: price, totalPriceYuanExact: price.toFixed(6) },
    };
  }),

  'POST /billing/recharge/wechat': signedIn(({ records, account, body, headers, response }) => {
    const asked = Number(body.amountFen);
    if (!Number.isInteger(asked) || asked < 100 || asked > 10_000_000) return refuse(400, 'bad-amount');
    const serverNow = now(records);
    const open = own(records.orders, account).find((order) => stateOf(order, records) === 'pending');
    const order = open ?? {
      id: records.numbersAsOrderIds ? `9${randomInt(1e12, 1e13)}000001` : randomUUID(),
      accountId: account.accountId,
      amountFen: asked,
      createdAt: serverNow,
      expiresAt: serverNow + ORDER_LIFE_MS,
    };
    if (!open) records.orders.push(order);
    const { id, amountFen, expiresAt } = order;
    const orderId = sentId(id, records);
    const qrPngBase64 = qrPng(`https://${headers.host}/quorvel/pay/${id}`).toString('base64');
    // No phone reaches this host, so a checkout's terminal says where the order is paid.
    if (process.env.QUORVEL_CLOUD_FOLDER)
      console.log(`To pay the order, open http://127.0.0.1:${response.socket?.localPort}/quorvel/pay/${id}`);
    return { body: { orderId, qrPngBase64, amountFen, expiresAt, reused: open !== undefined, serverNow, caps } };
  }),

  'GET /billing/recharge/wechat/:id': signedIn(({ records, account, params }) => {
    const order = own(records.orders, account).find(({ id }) => id === params.id);
    if (!order) return refuse(404, 'order-not-found');
    const { cancelledAt = null, expiresAt } = order;
    return { body: { state: stateOf(order, records), cancelledAt, expiresAt, serverNow: now(records), caps } };
  }),

  'POST /billing/recharge/wechat/:id/cancel': signedIn(({ records, account, params }) => {
    const order = own(records.orders, account).find(({ id }) => id === params.id);
    if (!order) return refuse(404, 'order-not-found', { endpoint: 'recharge-cancel' });
    if (stateOf(order, records) === 'pending') order.cancelledAt = now(records);
    return { body: { state: stateOf(order, records), retryAfterMs: 0 } };
  }),

  // The address in an order's code: opening it is what the phone does.
  'GET /quorvel/pay/:id': ({ records, params }) => {
    const order = records.orders.find(({ id }) => id === params.id);
    if (!order || stateOf(order, records) !== 'pending') return refuse(410, 'not-payable');
    order.paid = true;
    return { body: { paid: true } };
  },
};
