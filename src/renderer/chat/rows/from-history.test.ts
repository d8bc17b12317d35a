import { describe, expect, test } from 'vitest';
import { BACKGROUND_SYNTHETIC_ID_BASE } from '../../../shared/history/ids.ts';
import type { HistoryItem } from '../../../shared/history/items.ts';
import type { ChatMessage } from '../../conversation/index.ts';
import { dbItemsToChatMessages, historyIdOf } from './from-history.ts';

const ask = (id: number, content = 'Why?'): HistoryItem => ({ kind: 'user', id, content, timestamp: 100 });
const answer = (id: number, content = 'Because.'): HistoryItem => ({ kind: 'assistant', id, content, timestamp: 101 });
const call = (id: number, callId = 'c1'): HistoryItem => ({
  kind: 'tool_call',
  id,
  assistantId: id,
  callId,
  name: 'terminal',
  args: '{}',
  timestamp: 101,
});

test('one stored answer becomes rows with ids of their own', () => {
  const reasoning: HistoryItem = { kind: 'reasoning', id: 2, assistantId: 2, text: 'Hm', timestamp: 101 };
  const rows = dbItemsToChatMessages([ask(1), reasoning, answer(2), call(2), call(2, ''), call(2, 'c2')]);
  expect(rows.map((row) => row.id)).toEqual(['db-1', 'db-r-2', 'db-2', 'db-tc-2-c1', 'db-tc-2-x', 'db-tc-2-c2']);
});

test('a row tells whether its message is the engine’s or a note of ours', () => {
  const rows = dbItemsToChatMessages([ask(1), call(2), answer(2), ask(-5), answer(-6)]);
  expect([...rows, { ...rows[0], id: 'user-1' } as ChatMessage].map(historyIdOf)).toEqual([1, NaN, 2, -5, -6, NaN]);
});

describe('a restored conversation marks its last question when', () => {
  const background = BACKGROUND_SYNTHETIC_ID_BASE;
  test.each<[string, HistoryItem[], string[]]>([
    ['nothing followed', [ask(1), answer(2), ask(3)], ['db-3']],
    ['only tools followed', [ask(1), call(2)], ['db-1']],
    ['a blank answer followed', [ask(1), answer(2, ' ')], ['db-1']],
    ['a background answer followed', [ask(1), ask(background), answer(background - 1)], ['db-1']],
    ['not: an answer came', [ask(1), call(2), answer(3)], []],
    ['not: its failure is recorded', [ask(1), { kind: 'assistant', id: -5, content: '', error: 'No net' }], []],
    ['not: it was stopped', [ask(1), { kind: 'assistant', id: -5, content: '', stopped: true }], []],
  ])('%s', (_, items, marked) => {
    const noReply = (rows: object[]) =>
      rows.filter((row) => 'historyNoReply' in row).map((row) => Reflect.get(row, 'id'));
    expect(noReply(dbItemsToChatMessages(items, { restored: true }))).toEqual(marked);
    expect(noReply(dbItemsToChatMessages(items))).toEqual([]);
  });
});

test('of side questions one without an answer says so', () => {
  const [first, second] = [BACKGROUND_SYNTHETIC_ID_BASE - 2, BACKGROUND_SYNTHETIC_ID_BASE + 1];
  const rows = dbItemsToChatMessages([ask(first), answer(first - 1), ask(second), ask(1)]);
  expect(rows.filter((row) => 'historyNoReply' in row).map(({ id }) => id)).toEqual([`db-${second}`]);
});

test('texts that the engine wrote for itself are not shown', () => {
  const delegationCompletion = { delegationId: 'd', taskCount: 2, completedCount: 1, failedCount: 1 };
  const [completion, ...rest] = dbItemsToChatMessages([
    { kind: 'user', id: 1, content: 'internal prompt', delegationCompletion, timestamp: 1 },
    { kind: 'process_notification', id: 2, content: ' ', timestamp: 1 },
    { kind: 'from-the-future', id: 3 } as unknown as HistoryItem,
  ]);
  expect(completion).toMatchObject({ content: '', delegationCompletion });
  expect(rest).toEqual([]);
});

test('a question keeps its text and tells the images at its end', () => {
  const path = '/home/a/.engine/images/upload_20260101_101010_1.png';
  const [row] = dbItemsToChatMessages([ask(1, `What is it?\n@image:${path}\n@image:${path}`)]);
  expect(row).toMatchObject({ historyImages: { caption: 'What is it?', count: 2 } });
  expect(row).toHaveProperty('content', expect.stringContaining('@image:'));
});

test('of a voice reply that was cut off only what was heard is shown', () => {
  const voicePlayback = ['Hel', 'lo', ' there'].map((text, start) => ({
    start,
    end: start + 1,
    text,
    state: start < 2 ? ('confirmed' as const) : ('unconfirmed' as const),
  }));
  const reply = { kind: 'assistant' as const, id: 4, content: 'Hello there', voicePlayback, timestamp: 1 };
  const contents = dbItemsToChatMessages([reply, { ...reply, id: 5, interrupted: true }]);
  expect(contents).toMatchObject([{ content: 'Hello there' }, { content: 'Hello' }]);
});

test('a voice reply cut off at once shows no placeholder', () => {
  const [row] = dbItemsToChatMessages([
    { kind: 'assistant', id: 4, content: '（语音回复已打断）', interrupted: true, timestamp: 1 },
  ]);
  expect(row).toMatchObject({ content: '', interrupted: true, spoken: true });
});

test('a question and a side answer stand as they stood live', () => {
  const rows = dbItemsToChatMessages([
    { kind: 'user', id: 1, content: 'Plan' },
    { kind: 'tool_call', id: 2, callId: 'c', name: 'clarify', args: '{"question":"Where?"}' },
    { kind: 'user', id: -700_000_002, content: '💭 Why?' },
    { kind: 'tool_result', id: 3, callId: 'c', name: 'clarify', content: '{"answer":"Here"}' },
    { kind: 'assistant', id: 4, content: 'Done' },
  ] as Parameters<typeof dbItemsToChatMessages>[0]);
  expect(rows).toMatchObject([
    { content: 'Plan' },
    { kind: 'clarify', question: 'Where?', answer: 'Here', resolved: true },
    { content: 'Done' },
    { content: '💭 Why?', aside: {} },
  ]);
});
