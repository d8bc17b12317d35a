/*
 * Checks the layout of rows into turns and units, the reuse of unchanged pieces by identity, and
 * the estimate of which turns are out of sight at first.
 */
import { expect, test } from 'vitest';
import type { ChatMessage } from '../rows/index.ts';
import { layoutTurns, turnsOutOfSight } from './layout.ts';

const user = (id: string): ChatMessage => ({ id, role: 'user', content: id });
const agent = (id: string, content = id): ChatMessage => ({ id, role: 'agent', content });
const call = (id: string): ChatMessage => ({
  id,
  role: 'agent',
  kind: 'tool_call',
  callId: id,
  name: 'terminal',
  args: '',
});

test('tool rows in a row are one piece; an empty answer between them is none', () => {
  const [early, turn] = layoutTurns(
    [agent('hello'), user('q'), call('1'), agent('empty', ' '), call('2'), agent('a'), call('3')],
    [],
  );
  expect(early).not.toHaveProperty('question');
  expect(turn?.question?.id).toBe('q');
  expect(turn?.units.map((unit) => (unit.kind === 'steps' ? unit.rows.length : unit.id))).toEqual([2, 'a', 1]);
});

test('a streamed word changes the identity of its own piece only', () => {
  const rows = [user('q1'), agent('a1'), user('q2'), call('1'), agent('a2')];
  const before = layoutTurns(rows, []);
  // `with` copies the array but keeps the other row objects, and reuse compares rows by identity.
  const after = layoutTurns(rows.with(4, agent('a2', 'a2 more')), before);
  expect(after[0]).toBe(before[0]);
  expect(after[1]?.units[0]).toBe(before[1]?.units[0]);
  expect(after[1]?.units[1]).not.toBe(before[1]?.units[1]);
});

test('only the turns that fill the screen are drawn at once', () => {
  const turns = layoutTurns(
    [1, 2, 3, 4].flatMap((n) => [user(`q${n}`), agent(`a${n}`, 'word '.repeat(n === 3 ? 1000 : 1))]),
    [],
  );
  // Counted from the end, turn 4 costs 157 characters (150 for its one unit, 2 and 5 for its
  // texts). Turn 3 adds 5152, which passes 2500, so turns 2 and 1 stay hidden.
  expect([...turnsOutOfSight(turns)]).toEqual(['q1', 'q2']);
  // From the front, turns 1 and 2 make 314 and turn 3 passes the limit, so only turn 4 is left
  // out.
  expect([...turnsOutOfSight(turns, 0)]).toEqual(['q4']);
});
