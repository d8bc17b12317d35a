import { renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { usePolling } from './use-polling.ts';

test('a refresh that fails is followed by the next one', async () => {
  vi.useFakeTimers();
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const refresh = vi.fn(async () => {}).mockRejectedValueOnce(new Error('gone'));
  const { unmount } = renderHook(() => usePolling(refresh, 1000));
  await vi.advanceTimersByTimeAsync(2500);
  expect([refresh.mock.calls.length, warn.mock.calls.length]).toEqual([3, 1]);
  unmount();
  await vi.advanceTimersByTimeAsync(2500);
  expect(refresh).toHaveBeenCalledTimes(3);
});
