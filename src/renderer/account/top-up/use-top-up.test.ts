/*
 * Follows orders through the hook and the modules below it, with the bridge stubbed and the page's
 * real storage functions in use. Most cases run on fake timers, and their times follow from three
 * numbers: the order's own expiry, the five minutes for which asking on is worth it, and the
 * pauses between questions. An order is saved before the hook is rendered, because the hook reads
 * storage for its first stage.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { restoreLastingItems } from '../../lasting-items.ts';
import { isCancelUnconfirmed, markCancelUnconfirmed } from './cancel-marks.ts';
import { cancelOrder, goOnCancelling } from './cancelling.ts';
import { createOrJoinRecharge } from './orders.ts';
import { readPendingOrder, savePendingOrder } from './pending-order.ts';
import { useTopUp } from './use-top-up.ts';

// At four minutes the code has been out since second 2, but the limit is 2 s + 5 min, so the stage
// is still `checking`. The hook was mounted before the code ran out, which is why the outcome is
// told and not just dropped.
test.each([
  ['credited', { at: 'credited', amountFen: 5000 }],
  ['expired', { at: 'choosing', message: 'rechargeExpired' }],
])('a payment whose code has run out is waited for until the service calls the order %s', async (last, stage) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let status = 'pending';
  stubApi({ rechargeWechatStatus: () => ({ ok: true, status, state: status }) });
  await savePendingOrder('1', { orderId: 'a', qrPngBase64: 'AAAA', amountFen: 5000, expiresAt: Date.now() + 2000 });
  const { result } = renderHook(() => useTopUp('1'));
  await act(() => vi.advanceTimersByTimeAsync(4 * 60_000));
  expect(result.current.stage.at).toBe('checking');
  status = last;
  await act(() => vi.advanceTimersByTimeAsync(4000));
  expect([result.current.stage, readPendingOrder('1')]).toEqual([stage, undefined]);
});

// Steps add up from the mount: at 50 s the code has 10 s left, at 70 s it has run out, and at 370
// s the limit of 60 + 300 s has passed. A time read straight from the computer's clock would be
// off by an hour.
test.each([1, -1])('a clock that is set by %i h takes no payment out of sight, and keeps none open', async (hours) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  stubApi({ rechargeWechatStatus: () => ({ ok: true, status: 'pending', state: 'pending' }) });
  await savePendingOrder('1', { orderId: 'a', qrPngBase64: 'AAAA', amountFen: 5000, expiresAt: Date.now() + 60_000 });
  const { result } = renderHook(() => useTopUp('1'));
  const stageAfter = async (ms: number) => {
    await act(() => vi.advanceTimersByTimeAsync(ms));
    return result.current.stage.at;
  };
  vi.setSystemTime(Date.now() + hours * 3_600_000);
  expect([await stageAfter(50_000), await stageAfter(20_000), await stageAfter(5 * 60_000)]).toEqual([
    'paying',
    'checking',
    'choosing',
  ]);
});

test('who paid while the service was away gets no other code before it answers, also after a restart', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let reply: object = { ok: false, error: 'network' };
  const rechargeWechatCreate = vi.fn();
  stubApi({ rechargeWechatStatus: () => reply, rechargeWechatCreate });
  await savePendingOrder('1', { orderId: 'a', qrPngBase64: 'AAAA', amountFen: 5000, expiresAt: Date.now() + 2000 });
  // Hands back the live `result`, so later reads see the stage of that moment. The first panel
  // isn't unmounted, and both then watch the same stored order.
  const open = async () => {
    const { result } = renderHook(() => useTopUp('1'));
    await act(() => vi.advanceTimersByTimeAsync(60_000));
    return result;
  };
  const before = await open();
  const after = await open();
  // `start` returns at once, as the stage isn't `choosing`.
  await act(async () => void after.current.start(2000));
  expect([before.current.stage.at, after.current.stage.at]).toEqual(['checking', 'checking']);
  expect(rechargeWechatCreate).not.toHaveBeenCalled();

  reply = { ok: true, status: 'credited', state: 'credited' };
  // Both panels settle the order and each raises the event. `once` removes the listener after the
  // first, so one call is the expected count.
  const refresh = vi.fn();
  window.addEventListener('balance:refresh', refresh, { once: true });
  await act(() => vi.advanceTimersByTimeAsync(4000));
  expect(refresh).toHaveBeenCalledOnce();
  // The first panel saw the code run out and tells of the credit. The second was opened after
  // that, so for it the order is no news.
  expect([before.current.stage, after.current.stage]).toEqual([
    { at: 'credited', amountFen: 5000 },
    { at: 'choosing' },
  ]);
  expect(readPendingOrder('1')).toBeUndefined();
});

// Six minutes lie past the limit of 2 s + 5 min. Here even `order-not-found` ends as unconfirmed,
// though in answer to a cancellation it counts as closed.
test.each([
  { ok: false, error: 'server-error' },
  { ok: false, error: 'order-not-found' },
  { ok: true, status: 'pending', state: 'pending' },
])('a service that never says what became of an order bars nobody from the next one for long: %o', async (reply) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  stubApi({ rechargeWechatStatus: () => reply });
  await savePendingOrder('1', { orderId: 'a', qrPngBase64: 'AAAA', amountFen: 5000, expiresAt: Date.now() + 2000 });
  const { result } = renderHook(() => useTopUp('1'));
  await act(() => vi.advanceTimersByTimeAsync(6 * 60_000));
  const stage = { at: 'choosing', message: 'rechargeUnconfirmed' };
  expect([result.current.stage, readPendingOrder('1')]).toEqual([stage, undefined]);
});

// `create` gives up before it saves, so storage stays empty. For a new order, with `reused` false,
// the 2000 asked for would have been taken.
test('an order from before without its amount shows no code: it may be over any', async () => {
  const order = { orderId: 'a', qrPngBase64: 'AAAA', reused: true, supportsCancel: true };
  stubApi({ rechargeWechatCreate: () => ({ ok: true, ...order }) });
  expect(await createOrJoinRecharge('1', 2000)).toEqual({ error: 'rechargeCreateFailed' });
  expect(readPendingOrder('1')).toBeUndefined();
});

// The last column is when the order settles. A pending reply asks for 3000 ms and a missing answer
// gets the default of 4000, so the third question falls at 7000. The last row ends when the expiry
// of 60 s plus five minutes is reached.
test.each([
  ['is closed at the third question', ['pending', 'no answer', 'expired'], 3000 + 4000],
  ['was paid just before', ['pending', 'credited'], 3000],
  ['is never closed', ['pending'], 6 * 60_000],
])('an order that is given up and %s: the warning stands until then', async (_, states, closedAfterMs) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let asked = 0;
  stubApi({
    rechargeWechatCancel() {
      // The last state repeats for as long as questions come.
      const state = states[Math.min(asked++, states.length - 1)];
      if (state === 'no answer') return { ok: false, error: 'network' };
      return { ok: true, state, ...(state === 'pending' && { retryAfterMs: 3000 }) };
    },
  });
  const refresh = vi.fn();
  window.addEventListener('balance:refresh', refresh);
  onTestFinished(() => window.removeEventListener('balance:refresh', refresh));
  // Not awaited: it resolves only once the order has settled, and for that the timers below have
  // to advance.
  void cancelOrder({ orderId: 'a', expiresAt: Date.now() + 60_000 }, true);
  await vi.advanceTimersByTimeAsync(closedAfterMs - 1);
  expect([isCancelUnconfirmed('a'), refresh.mock.calls.length]).toEqual([true, 0]);
  await vi.advanceTimersByTimeAsync(1);
  expect([isCancelUnconfirmed('a'), refresh.mock.calls.length]).toEqual([false, 1]);
});

// The new creation returns the same order, and `keepOrder` takes it out of `closing`, which ends
// the loop. A minute would have had room for some 20 more questions.
test('an order that is shown again is closed no more', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const rechargeWechatCancel = vi.fn(() => ({ ok: true, state: 'pending', retryAfterMs: 3000 }));
  const order = { orderId: 'a', qrPngBase64: 'AAAA', amountFen: 2000, reused: true, supportsCancel: true };
  stubApi({ rechargeWechatCancel, rechargeWechatCreate: () => ({ ok: true, ...order }) });
  void cancelOrder({ orderId: 'a', expiresAt: Date.now() + 60_000 }, true);
  await createOrJoinRecharge('1', 2000);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([rechargeWechatCancel.mock.calls.length, isCancelUnconfirmed('a')]).toEqual([1, false]);
});

// `b` has no mark, so nothing is asked about it.
test('after a restart only an order that was given up goes on being closed', async () => {
  const rechargeWechatCancel = vi.fn(() => ({ ok: true, state: 'expired' }));
  stubApi({ rechargeWechatCancel });
  markCancelUnconfirmed('a');
  for (const order of ['a', 'b']) goOnCancelling(order);
  await vi.waitFor(() => expect(isCancelUnconfirmed('a')).toBe(false));
  expect(rechargeWechatCancel.mock.calls).toEqual([['a']]);
});

test('a code is shown once its order is kept, and after a kill what was kept overrules the page’s older storage', async () => {
  // Stands for what is kept outside the page. Each write lands here at once but is confirmed only
  // when `keeping` resolves.
  const kept: Record<string, string | null> = {};
  const keeping = Promise.withResolvers<void>();
  const order = { orderId: 'a', qrPngBase64: 'AAAA', amountFen: 2000, reused: false, supportsCancel: true };
  stubApi({
    rechargeWechatCreate: () => ({ ok: true, ...order }),
    rechargeWechatCancel: () => keeping.promise,
    keptPageItems: () => kept,
    keepPageItem(key: string, value: string | null) {
      kept[key] = value;
      return keeping.promise;
    },
  });
  const { result } = renderHook(() => useTopUp('1'));
  await act(async () => void result.current.start(2000));
  expect([result.current.stage.at, Object.keys(kept)]).toEqual(['creating', ['quorvel.recharge.pending.v1.1']]);
  await act(async () => keeping.resolve());
  expect(result.current.stage.at).toBe('paying');

  // Puts the page's storage back to before `discard`, as a kill might leave it, while `kept`
  // already has the removal and the mark.
  const onDisk = { ...localStorage };
  act(() => result.current.discard());
  localStorage.clear();
  for (const [key, value] of Object.entries(onDisk)) localStorage.setItem(key, value);
  expect([readPendingOrder('1')?.orderId, isCancelUnconfirmed('a')]).toEqual(['a', false]);
  await restoreLastingItems();
  expect([readPendingOrder('1'), isCancelUnconfirmed('a')]).toEqual([undefined, true]);
});
