/*
 * Drives the hook on fake timers against a stubbed session list, whose message count the test
 * raises halfway.
 */
import { renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { useMessengerNews } from './messenger-news.ts';

test('a messenger’s conversation on another machine is read again only when it has more messages', async () => {
  vi.useFakeTimers();
  // The stub reads this at each call, so the next poll sees a later change.
  let messageCount = 2;
  stubApi({ followSessions: () => [{ session: { id: 'a', messageCount } }] });
  const catchUp = vi.fn(async () => {});
  // With mode 'local' the count would never be asked for.
  const conversation = { sessionId: 'a', profile: 'default', mode: 'remote', catchUp } as const;
  renderHook(() => useMessengerNews(conversation, true));
  await vi.advanceTimersByTimeAsync(21_000);
  expect(catchUp).toHaveBeenCalledTimes(1);
  messageCount = 4;
  await vi.advanceTimersByTimeAsync(21_000);
  expect(catchUp).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});
