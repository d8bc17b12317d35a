/*
 * Drives the polling hooks with fake timers and counts how often they ask. The first test uses a
 * bare `refresh`, the second goes through a stubbed `ostrelAPI` whose `status` and `news` it
 * changes between counts. Each count follows from the pause that the last answer led to.
 */
import { renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { useBoxPolling } from './use-box-polling.ts';
import { usePolling } from './use-polling.ts';

test('a refresh that fails is followed by the next one', async () => {
  vi.useFakeTimers();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const refresh = vi.fn(async () => {}).mockRejectedValueOnce(new Error('gone'));
  const { unmount } = renderHook(() => usePolling(refresh, 1000));
  await vi.advanceTimersByTimeAsync(2500);
  // Calls fall at 0, 1000 and 2000 ms, and only the first rejects.
  expect([refresh.mock.calls.length, warn.mock.calls.length]).toEqual([3, 1]);
  unmount();
  await vi.advanceTimersByTimeAsync(2500);
  expect(refresh).toHaveBeenCalledTimes(3);
});

test('where there is no box it is asked once a minute, and at once when one brings its models', async () => {
  vi.useFakeTimers();
  let [status, news]: [object, () => void] = [{ phase: 'disabled', isOpening: true }, () => {}];
  const getIntranetStatus = vi.fn(async () => status);
  const onModelLibraryChanged = (heard: () => void) => {
    news = heard;
    return () => {};
  };
  vi.stubGlobal('ostrelAPI', { getIntranetStatus, onModelLibraryChanged });
  const { unmount } = renderHook(() => useBoxPolling(() => {}, 500));
  // Clears the count first, so the call at mounting, or the one `news` sets off, isn't in it: 500,
  // 1000 and 1500 ms make 3.
  const asksIn = async (ms: number) => {
    getIntranetStatus.mockClear();
    await vi.advanceTimersByTimeAsync(ms);
    return getIntranetStatus.mock.calls.length;
  };
  expect(await asksIn(1900)).toBe(3);
  status = { phase: 'idle', needsAddress: true };
  // The round already due comes after 100 ms, the next a minute later, at 60 100 ms.
  expect(await asksIn(60_200)).toBe(2);
  status = { phase: 'syncing', needsAddress: false };
  news();
  expect(await asksIn(1900)).toBe(3);
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  // The pending timer runs out here; a round in a hidden window sets no new one.
  await asksIn(500);
  expect(await asksIn(60_000)).toBe(0);
  unmount();
});
