/*
 * Checks each verdict on a further word whose receipt was lost, with fake timers in place of the
 * pauses.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ChatTurn, createTurn } from '../rows/index.ts';
import { learnWhetherTaken } from './steered.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each<[string, ChatTurn['status'], () => Promise<boolean>, string]>([
  ['stored at once', 'running', async () => true, 'redirected'],
  ['never stored, and the turn has ended', 'completed', async () => false, 'unsupported'],
  ['never stored, and nobody heard of an end', 'failed', async () => false, 'unknown'],
  ['in a store that can’t be read', 'completed', () => Promise.reject(new Error('no line')), 'unknown'],
])('a further word %s', async (_, status, isStored, outcome) => {
  const learnt = learnWhetherTaken({ ...createTurn('user'), status }, isStored);
  // Well past the first look at 1000 ms. The one running turn is found stored there; the others
  // have ended, so their second look follows without a wait.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await learnt).toBe(outcome);
});
