import { expect, test } from 'vitest';
import {
  activateTurn,
  type BubbleMessage,
  type ChatMessage,
  createTurn,
  type ToolCallMessage,
} from '../../conversation/index.ts';
import { allocateToolRowId, putToolResult } from './tools.ts';
import { closeToolObservations, markActiveTurnInterrupted } from './turn-end.ts';

const user = (id: string): BubbleMessage => ({ id, role: 'user', content: 'Do it' });
const agent = (id: string): BubbleMessage => ({ id, role: 'agent', content: 'Doing', pending: true });
const call = (callId: string, status: ToolCallMessage['status'] = 'running'): ToolCallMessage => ({
  id: `row-${callId}`,
  role: 'agent',
  kind: 'tool_call',
  callId,
  name: 'terminal',
  args: '',
  status,
});
const result = (callId: string): ChatMessage => ({
  id: `result-${callId}`,
  role: 'agent',
  kind: 'tool_result',
  callId,
  name: 'terminal',
  content: 'ok',
});
const ended = (rows: ChatMessage[]) => rows.filter((row) => 'observationEnded' in row).map((row) => row.id);

test('only calls of the ended turn that lack a result are closed', () => {
  const rows = [
    user('u1'),
    call('old'),
    user('u2'),
    call('answered'),
    result('answered'),
    call('done', 'completed'),
    call('subagent:1'),
    call('lost'),
  ];
  expect(ended(closeToolObservations(rows))).toEqual(['row-lost']);
  const first = { ...createTurn('user'), userId: 'u1' };
  expect(ended(closeToolObservations(rows, first))).toEqual(['row-old']);
  expect(closeToolObservations(rows, createTurn('user'))).toEqual(rows);
});

test('a stop marks the turn’s answer, or stands where the answer would', () => {
  const turn = activateTurn(createTurn('user'), 0);
  const question = user(turn.userId);
  const [, answer] = markActiveTurnInterrupted([question, agent('a'), user('next')], turn);
  expect(answer).toMatchObject({ id: 'a', interrupted: true, pending: false, turnId: turn.turnId });

  const rows = markActiveTurnInterrupted([agent('before'), question, call('c'), user('next'), agent('later')], turn);
  expect(rows.map((row) => row.id)).toEqual([
    'before',
    turn.userId,
    'row-c',
    expect.stringMatching(/^stopped-/),
    'next',
    'later',
  ]);
});

test('a turn that goes on after the user approved something is stopped at its latest words', () => {
  const turn = activateTurn(createTurn('user'), 0);
  const mine = { turnId: turn.turnId };
  const rows = markActiveTurnInterrupted(
    [user(turn.userId), { ...agent('asked'), ...mine }, user('approve'), call('c'), { ...agent('went on'), ...mine }],
    turn,
  );
  expect(rows.filter((row) => 'interrupted' in row).map((row) => row.id)).toEqual(['went on']);
  expect(ended(rows)).toEqual(['row-c']);
});

test('a turn without an answer is stopped below what the user said to steer it', () => {
  const turn = activateTurn(createTurn('user'), 0);
  const rows = markActiveTurnInterrupted([user(turn.userId), user(createTurn('user-redirect').userId)], turn);
  expect(rows[2]).toMatchObject({ interrupted: true });
});

test('a turn that the engine began by itself is stopped with its steps, without touching earlier answers', () => {
  const turn = activateTurn(createTurn('engine'), 3);
  const rows = markActiveTurnInterrupted([user('u'), call('earlier'), agent('earlier'), call('own')], turn);
  expect(rows[2]).not.toHaveProperty('interrupted');
  expect([ended(rows), rows.length]).toEqual([['row-own'], 5]);
});

test('a second result replaces the first; a call id that comes again in a later turn gets a row of its own', () => {
  function withResult(rows: readonly ChatMessage[], ...event: [number, object]) {
    const written = [...rows];
    putToolResult(written, ...event);
    return written;
  }
  const first = withResult([user('u1'), call('c')], 1, { result: ' one ' });
  const again = withResult(first, 1, { result: 'two', resultTruncated: true });
  expect(again).toHaveLength(3);
  expect(again[2]).toMatchObject({ id: 'tool-result-c', content: 'two', contentTruncated: true });
  expect(withResult(again, 1, { result: ' ' })).toEqual(again);

  const later = [...again, user('u2'), { ...call('c'), id: 'row-c2' }];
  const rows = withResult(later, 4, { result: 'three' });
  expect(rows[5]).toMatchObject({ id: 'tool-result-c:"u2"', content: 'three' });
  expect(allocateToolRowId('tool-result-c', rows)).toBe('tool-result-c:"u2":1');
});
