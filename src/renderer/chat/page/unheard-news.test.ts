import { renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { useUnheardNews } from './unheard-news.ts';

test('a messenger’s conversation on another machine is read again only when it has more messages, or couldn’t be read', async () => {
  vi.useFakeTimers();
  let messageCount = 2;
  stubApi({ followSessions: () => [{ session: { id: 'a', messageCount } }] });
  const catchUp = vi.fn(async () => true);
  const conversation = { sessionId: 'a', profile: 'default', mode: 'remote', catchUp } as const;
  renderHook(() => useUnheardNews(conversation, 'messenger'));
  await vi.advanceTimersByTimeAsync(21_000);
  expect(catchUp).toHaveBeenCalledTimes(1);
  messageCount = 4;
  catchUp.mockResolvedValueOnce(false);
  await vi.advanceTimersByTimeAsync(21_000);
  expect(catchUp).toHaveBeenCalledTimes(3);
  vi.useRealTimers();
});
