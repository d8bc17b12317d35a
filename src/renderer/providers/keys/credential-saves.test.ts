/*
 * Checks the queue that `createCredentialSaves` builds around a mocked save. Fake timers stand in
 * for the pause, and each test takes a fresh queue, hydrates or changes it, flushes it, and
 * compares the calls of the mock with what was typed.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createCredentialSaves } from './credential-saves.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function queue() {
  const save = vi.fn(async (_key: string, _value: string) => true);
  return { save, ...createCredentialSaves(save) };
}

// Each change restarts the 400 ms pause, so nothing is saved at 399. At 400, A differs from "old"
// and is saved as an empty text. B has come back to "kept", and C, unknown to the loaded values,
// counts as stored empty, so neither is pending.
test('only what differs from the stored text is saved, once, after the pause', async () => {
  const { save, hydrate, change } = queue();
  hydrate({ A: 'old', B: 'kept' });
  for (const value of ['n', 'ne', '']) change('A', value);
  for (const value of ['kep', 'kept']) change('B', value);
  for (const value of ['x', '']) change('C', value);
  await vi.advanceTimersByTimeAsync(399);
  expect(save).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(save.mock.calls).toEqual([['A', '']]);
});

test('a refusal stops the run, and the next one stores both keys in their order', async () => {
  const { save, change, flush, flushPending, hasSavedChange } = queue();
  save.mockRejectedValueOnce(new Error('read-only'));
  change('A', '1');
  change('B', '2');
  expect([await flush(), hasSavedChange('A')]).toEqual([false, false]);
  // The flush has already cleared the timer, so nothing waits for its pause and the refused key is
  // not tried again here.
  flushPending();
  expect(save).toHaveBeenCalledTimes(1);
  expect([await flush(), hasSavedChange('A')]).toEqual([true, true]);
  expect(save.mock.calls.map(([key]) => key)).toEqual(['A', 'A', 'B']);
});

test('callers share one run, which also stores what is typed during it', async () => {
  const { save, change, flush } = queue();
  const first = Promise.withResolvers<boolean>();
  save.mockReturnValueOnce(first.promise);
  change('A', '1');
  const run = flush();
  change('A', '12');
  // A second flush gets the promise of the run in progress. Once "1" is stored, that run finds A
  // at "12" and saves again.
  expect(flush()).toBe(run);
  first.resolve(true);
  await run;
  expect(save.mock.calls.map(([, value]) => value)).toEqual(['1', '12']);
});

test('a reload keeps an edit that is not stored, and shows a key that was changed elsewhere', async () => {
  const { hydrate, change, flush, hasSavedChange } = queue();
  change('A', 'mine');
  await flush();
  change('B', 'typing');
  // A is no longer pending, so the stored text wins and its mark as changed here is dropped. B was
  // never saved and keeps its edit.
  expect(hydrate({ A: 'theirs', B: 'old' })).toEqual({ A: 'theirs', B: 'typing' });
  expect(hasSavedChange('A')).toBe(false);
});

test('a blank around a key isn’t stored, and stays in the field while it is typed in', async () => {
  const { save, hydrate, change, flush, hasSavedChange } = queue();
  hydrate({ A: 'sk-old' });
  change('A', ' sk-old ');
  change('B', 'sk-new\t');
  // Trimmed, " sk-old " equals what is stored, so only B is sent.
  expect([await flush(), save.mock.calls]).toEqual([true, [['B', 'sk-new']]]);
  expect(hydrate({ A: 'sk-old', B: 'sk-new' })).toEqual({ A: ' sk-old ', B: 'sk-new\t' });
  expect(hasSavedChange('B')).toBe(true);
});
