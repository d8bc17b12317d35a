import { expect, test } from 'vitest';
import { createBillingHandlers } from './handlers.ts';

test.each([
  ['knows the request, but not the order', { endpoint: 'recharge-cancel' }, 'order-not-found'],
  ['doesn’t know the request: the code can still be paid', {}, 'cancel-endpoint-missing'],
])('a 404 from a service that %s', async (_, data, error) => {
  const handlers = createBillingHandlers(async () => ({ status: 404, data, error: 'not-found' }));
  expect(await handlers['recharge-wechat-cancel']('a')).toEqual({ ok: false, error });
});

test('a ledger loses nothing but the nulls of its rows', async () => {
  const rows = [null, { id: 'a', promptTokens: null, costYuan: 1 }];
  const handlers = createBillingHandlers(async () => ({ status: 200, data: { rows, records: rows } }));
  const range = { from: '2026-01-01', to: '2026-01-31' };
  const read = { ok: true, rows: [{ id: 'a', costYuan: 1 }] };
  expect(await handlers['billing-usage-detail'](20, 0, range)).toMatchObject(read);
  expect(await handlers['billing-history']()).toEqual({ ok: true, records: read.rows });
});
