import { act, renderHook } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { cancelOrder } from './orders.ts';
import { readPendingOrder, savePendingOrder } from './pending-order.ts';
import { useTopUp } from './use-top-up.ts';

test.each([
  ['credited', { at: 'credited', amountFen: 5000 }],
  ['pending', { at: 'choosing', message: 'rechargeExpired' }],
])('a code runs out between two looks at an order that is %s by then', async (last, stage) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let status = 'pending';
  stubApi({ rechargeWechatStatus: () => ({ ok: true, status, state: status }) });
  savePendingOrder('1', { orderId: 'a', qrPngBase64: 'AAAA', amountFen: 5000, expiresAt: Date.now() + 2000 });
  const { result } = renderHook(() => useTopUp('1'));
  await act(() => vi.advanceTimersByTimeAsync(1000));
  status = last;
  await act(() => vi.advanceTimersByTimeAsync(1500));
  expect([result.current.stage, readPendingOrder('1')]).toEqual([stage, undefined]);
});

test('an order that was paid just before it was given up still reaches the balance', async () => {
  stubApi({ rechargeWechatCancel: () => ({ ok: true, state: 'credited' }) });
  const refresh = vi.fn();
  window.addEventListener('balance:refresh', refresh, { once: true });
  await cancelOrder('a', true);
  expect(refresh).toHaveBeenCalled();
});
