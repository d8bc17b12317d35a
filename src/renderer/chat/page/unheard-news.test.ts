/*
 * Runs the hook on fake timers against a stubbed message count, and counts how often it reads the
 * conversation again. Both tests use a remote engine, because in local mode each look would read
 * without asking for the count.
 */
import { renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { useUnheardNews } from './unheard-news.ts';

test('a messenger’s conversation on another machine is read again only when it has more messages, or couldn’t be read', async () => {
  vi.useFakeTimers();
  let messageCount = 2;
  stubApi({ followSessions: () => [{ session: { id: 'a', messageCount } }] });
  const catchUp = vi.fn(async () => true);
  const conversation = { sessionId: 'a', profile: 'default', mode: 'remote', isHeard: false, catchUp } as const;
  renderHook(() => useUnheardNews(conversation, 'messenger'));
  await vi.advanceTimersByTimeAsync(21_000);
  expect(catchUp).toHaveBeenCalledTimes(1);
  messageCount = 4;
  // The failed read isn't remembered, so the next look, 5 seconds later, tries the same count
  // again: 1 call before, then one failed and one successful, makes 3.
  catchUp.mockResolvedValueOnce(false);
  await vi.advanceTimersByTimeAsync(21_000);
  expect(catchUp).toHaveBeenCalledTimes(3);
  vi.useRealTimers();
});

test('a chat with an engine elsewhere is read again once it has more messages, or its line was lost, not when it is opened', async () => {
  vi.useFakeTimers();
  let messageCount = 2;
  stubApi({ followSessions: () => [{ session: { id: 'a', messageCount } }] });
  const catchUp = vi.fn(async () => true);
  const conversation = { sessionId: 'a', profile: 'default', mode: 'remote', catchUp } as const;
  const open = (isHeard: boolean) =>
    renderHook((heard) => useUnheardNews({ ...conversation, isHeard: heard }, heard ? undefined : 'engine'), {
      initialProps: isHeard,
    });
  open(false);
  // The first look only notes the 2 messages, as the page has just been opened with them.
  await vi.advanceTimersByTimeAsync(61_000);
  expect(catchUp).not.toHaveBeenCalled();
  messageCount = 4;
  await vi.advanceTimersByTimeAsync(121_000);
  expect(catchUp).toHaveBeenCalledTimes(1);

  // A second page, heard at first, loses its line. Its first look therefore reads at once, though
  // the count is still 4.
  open(true).rerender(false);
  await vi.advanceTimersByTimeAsync(1000);
  expect(catchUp).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});
