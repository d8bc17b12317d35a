/*
 * Checks how stored histories are joined with background exchanges, local errors and stops. Small
 * builders make the items, and `text` flattens a merged list into one string, so that a single
 * comparison covers order, content and errors. Most cases use small whole seconds as times, which
 * matters because the merge lets a whole second stand for any moment within it.
 */
import { expect, test } from 'vitest';
import type { HistoryItem } from '../../../shared/history/items.ts';
import { continuationItemsToHistory } from './continuation.ts';
import type { BackgroundExchangeOverlay } from './exchanges.ts';
import type { SessionLocalError } from './local-errors.ts';
import { mergeSessionBackgroundExchanges, mergeStoredSessionBackgroundExchanges } from './merge-exchanges.ts';
import { FAR_CLOCK_SLACK, mergeSessionLocalErrors } from './merge-local-errors.ts';

/**
 * The id doubles as the time in seconds unless one is given, so `user(10, 'a')` was asked at 10.
 */
const user = (id: number, content: string, timestamp = id): HistoryItem => ({ kind: 'user', id, content, timestamp });
const answer = (id: number, content: string, error?: string): HistoryItem => ({
  kind: 'assistant',
  id,
  content,
  timestamp: id,
  ...(error && { error }),
});
/**
 * The ids lie far below zero, where the merge takes rows for background ones and not for turns of
 * the conversation.
 */
const exchange = (taskId: string, afterMessageId: number, id = -600_000_002): BackgroundExchangeOverlay => ({
  taskId,
  afterMessageId,
  items: [
    { kind: 'user', id, content: taskId },
    { kind: 'assistant', id: id - 1, content: 'done' },
  ],
});
/**
 * An error hides the content of its item and shows as `!E`; an item without content shows its
 * kind.
 */
const text = (items: HistoryItem[]) =>
  items
    .map((item) => ('error' in item && item.error ? `!${item.error}` : 'content' in item ? item.content : item.kind))
    .join(' ');

test('exchanges stand behind the last item of their message', () => {
  const items = [user(1, 'one'), answer(2, 'two'), { ...answer(2, 'two-b') }, user(3, 'three')];
  // Anchor 2 means the position of `two-b`, the last item with that id, and `b` and `c` keep their
  // given order there. Anchor 0 goes to the front, and 99, which matches no item, to the end.
  const overlays = [exchange('b', 2), exchange('a', 0), exchange('lost', 99), exchange('c', 2)];
  expect(text(mergeSessionBackgroundExchanges(items, overlays))).toBe(
    'a done one two two-b b done c done three lost done',
  );
});

test('an exchange that is stored twice shows once, in its old place', () => {
  const merged = mergeStoredSessionBackgroundExchanges(
    [exchange('a', 1), exchange('b', 2)],
    [exchange('new', 3), exchange('a', 7)],
  );
  // A Map keeps the place where a key first came in but takes the later value: `a` stays first,
  // now with anchor 7.
  expect(merged.map((it) => [it.taskId, it.afterMessageId])).toEqual([
    ['a', 7],
    ['b', 2],
    ['new', 3],
  ]);
});

/**
 * Without `sentAt`, the turn is found by its exact text and `createdAt` alone.
 */
const error = (userContent: string, createdAt?: number, text = 'E'): SessionLocalError => ({
  userContent,
  error: text,
  ...(createdAt && { createdAt }),
});

// In the first case the turn began at 10.4 and the error is dated 10, which stands for anything
// before 11, so they still match. A turn takes one error at most: `F` finds `a` occupied by `E`
// and gets a turn of its own before `b`.
test.each<[string, HistoryItem[], SessionLocalError[], string]>([
  ['at its turn', [user(10, 'a', 10.4), user(20, 'b')], [error('a', 10)], 'a !E b'],
  ['beside an answer', [user(10, 'a'), answer(11, 'ok'), user(20, 'b')], [error('a', 12)], 'a ok a !E b'],
  ['twice for one turn', [user(10, 'a'), user(20, 'b')], [error('a', 11), error('a', 12, 'F')], 'a !E a !F b'],
  ['of a turn that was never stored', [user(10, 'a'), user(20, 'b')], [error('x', 15)], 'a x !E b'],
  ['of unknown time', [user(10, 'a'), user(20, 'b')], [error('a')], 'a b a !E'],
  ['that is visible already', [user(10, 'a'), answer(11, '', 'E')], [error('a'), error('a', 11)], 'a !E'],
  ['behind a background exchange', [user(10, 'a'), ...exchange('t', 0).items], [error('a', 11)], 'a t done !E'],
  [
    'visible in the transcript before',
    [
      ...continuationItemsToHistory([
        { kind: 'user', content: 'a' },
        { kind: 'assistant', content: '', error: 'E' },
      ]),
      user(10, 'b'),
    ],
    [error('a', 9)],
    'a !E b',
  ],
])('a local error shows %s', (_, items, errors, expected) => {
  expect(text(mergeSessionLocalErrors(items, errors))).toBe(expected);
});

test('an earlier transcript keeps its places, whatever is left out', () => {
  const items = continuationItemsToHistory([
    { kind: 'user', content: 'a' },
    { kind: 'news' },
    { kind: 'reasoning', text: 'b' },
  ]);
  // The unknown `news` is dropped but still uses up its index, so the third item has the id ending
  // in 002 and timestamp 2.
  expect(items).toEqual([
    { kind: 'user', id: -900_000_000, content: 'a', timestamp: 0 },
    { kind: 'reasoning', id: -900_000_002, assistantId: -900_000_002, text: 'b', timestamp: 2 },
  ]);
});

// The prompt left at 4.5. A turn stored at 5 qualifies, whereas one at 1 lasts until 2 at the
// latest and can't be its turn, so the error brings its own question.
test.each<[string, HistoryItem[], boolean, string]>([
  ['goes once an answer is stored', [user(5, '@file:"/a"\n\npay'), answer(9, 'paid')], true, '@file:"/a"\n\npay paid'],
  ['stays on a turn without one', [user(5, 'pay')], true, 'pay !lost'],
  ['is not settled by an earlier turn with its words', [user(1, 'pay'), answer(2, 'paid')], true, 'pay paid pay !lost'],
  [
    'that is certain follows what was said, under the one question',
    [user(5, 'pay'), answer(6, 'so')],
    false,
    'pay so !lost',
  ],
])('an error after the prompt left %s', (_, items, outcomeUnknown, shown) => {
  const error = { userContent: 'pay', error: 'lost', sentAt: 4.5, createdAt: 7.5, outcomeUnknown };
  expect(text(mergeSessionLocalErrors(items, [error]))).toBe(shown);
});

test.each([
  ['0.3 s behind', 4.2, 'pay paid'],
  ['too far behind for that', 1.2, 'pay paid pay !lost'],
])('an error of an engine elsewhere, whose clock is %s, finds its turn', (_, time, shown) => {
  // With a slack of 2, turns from 2.5 on qualify: 4.2 does and its answer settles the error, 1.2
  // doesn't. The usual slack of 0.05 would refuse both.
  const error = { userContent: 'pay', error: 'lost', sentAt: 4.5, createdAt: 7.5, outcomeUnknown: true };
  const items = [user(1, 'pay', time), answer(9, 'paid')];
  expect(text(mergeSessionLocalErrors(items, [error], {}, FAR_CLOCK_SLACK))).toBe(shown);
});

const stop = (userContent: string, sentAt: number, stoppedAt: number): SessionLocalError => ({
  userContent,
  error: '',
  sentAt,
  stoppedAt,
});
const notice: HistoryItem = { kind: 'process_notification', id: 12, content: 'ended', timestamp: 90 };

// A stop at 11 marks an answer only if the last item of the turn is dated no later than about 16,
// so the one at 91 stays unmarked. In the fourth case the only turn began at 20, after the stop at
// 12, and nothing is shown.
test.each<[string, HistoryItem[], SessionLocalError[], string]>([
  [
    'on what was said until then',
    [user(10, 'a'), answer(11, 'So far'), user(20, 'b')],
    [stop('a', 10, 11)],
    'a So far■ b',
  ],
  ['where nothing was said', [user(10, 'a'), user(20, 'b')], [stop('a', 10, 11)], 'a ■ b'],
  [
    'on the one of several that was stopped',
    [user(10, 'a'), user(20, 'a'), answer(21, 'ok')],
    [stop('a', 20, 22)],
    'a a ok■',
  ],
  ['not on the next with the same words', [user(20, 'a'), answer(21, 'ok')], [stop('a', 10, 12)], 'a ok'],
  ['not where the agent went on later', [user(10, 'a'), notice, answer(91, 'ok')], [stop('a', 10, 11)], 'a ended ok'],
])('a stop stands %s', (_, items, stops, expected) => {
  const merged = mergeSessionLocalErrors(items, stops);
  // `text` knows nothing of stops, so each item is rendered alone and gets its mark here. A turn
  // without an answer gains an empty stopped one, which shows as the bare mark.
  const marks = merged.map((item) => text([item]) + ('stopped' in item && item.stopped ? '■' : ''));
  expect(marks.join(' ')).toBe(expected);
});
