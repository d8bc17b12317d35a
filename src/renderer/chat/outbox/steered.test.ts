import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type ChatTurn, createTurn } from '../rows/index.ts';
import { learnWhetherTaken } from './steered.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each<[string, ChatTurn['status'], string[], string]>([
  ['stored at once', 'running', ['one', 'two'], 'redirected'],
  ['never stored, and the turn has ended', 'completed', ['one'], 'unsupported'],
  ['never stored, and nobody heard of an end', 'failed', ['one'], 'unknown'],
  ['in a store that can’t be read', 'completed', [], 'unknown'],
])('a further word %s', async (_, status, questions, outcome) => {
  const turn = { ...createTurn('user'), status };
  const sentAt = Date.now() / 1000;
  const items = questions.map((content, id) => ({ kind: 'user' as const, id: id + 1, content, timestamp: sentAt }));
  const learnt = learnWhetherTaken({ text: 'two', sentAt, turn, isHere: true, read: async () => items });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await learnt).toBe(outcome);
});
