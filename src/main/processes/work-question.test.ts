import { expect, test, vi } from 'vitest';
import { AnswerRefusedError, createWorkQuestion } from './work-question.ts';

test('silence counts as work for a minute, and a refusal always', async () => {
  let now = 0;
  const ask = vi.fn(async (): Promise<boolean> => Promise.reject(new Error('no answer')));
  const isAtWork = createWorkQuestion(ask, { now: () => now });
  const after = (ms: number) => {
    now += ms;
    return isAtWork('work');
  };
  const wait = async () => {
    const said: boolean[] = [];
    for (let asked = 0; asked < 7; asked++) said.push(await after(10_000));
    return said;
  };
  expect(await wait()).toEqual([true, true, true, true, true, true, false]);

  ask.mockResolvedValueOnce(false);
  expect([await after(1000), await after(1000)]).toEqual([false, true]);
  // Two moments of silence an hour apart are no hour of silence.
  expect(await after(3_600_000)).toBe(true);

  // Looking for the process and waiting for its answer takes time, too.
  ask.mockImplementation(async () => {
    now += 7000;
    throw new Error('no answer');
  });
  expect(await wait()).toContain(false);

  ask.mockRejectedValue(new Error('unavailable', { cause: new AnswerRefusedError('401') }));
  expect(await wait()).not.toContain(false);
});

test('who asks only once hears of a process that hangs that it isn’t at work', async () => {
  let now = 0;
  const ask = async () => Promise.reject(new Error('no answer'));
  const pause = async () => {
    now += 2000;
  };
  const isAtWork = createWorkQuestion(ask, { now: () => now, pause });
  expect([await isAtWork('work'), await isAtWork('work', true), now]).toEqual([true, false, 60_000]);
});
