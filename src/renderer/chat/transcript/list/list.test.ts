/*
 * Checks the two halves of the windowed list: how rows become units, and how the span of drawn
 * units moves. The unit tests cover grouping, asides and the reuse of units from an earlier
 * timeline. The span test plays frame after frame towards a fixed sight and looks at every step on
 * the way, not just at the result.
 */
import { expect, test } from 'vitest';
import type { ChatMessage } from '../../rows/index.ts';
import { firstSpan, MESSAGE_WINDOW_SIZE, nextSpan, type Span } from './span.ts';
import { growingUnit, runningUnits, timelineUnits } from './units.ts';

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
const thought: ChatMessage = { id: 'r', role: 'agent', kind: 'reasoning', text: 'hm' };

test('tool rows in a row are one unit of their turn; what shows nothing doesn’t part them', () => {
  // The false keeps reasoning out, so neither the thought nor the blank answer parts calls 1 and
  // 2. Call 0 comes before any question and gets the scope `legacy`.
  const rows = [call('0'), user('q'), call('1'), agent('empty', ' '), thought, call('2'), agent('a')];
  const { units } = timelineUnits(rows, false);
  const told = units.map((unit) =>
    unit.kind === 'message' ? unit.msg.id : `${'turnScope' in unit && unit.turnScope}:${unit.items.length}`,
  );
  expect(told).toEqual(['legacy:1', 'q', 'q:2', 'a']);
});

test('an answer goes on growing while something is asked aside below it', () => {
  const aside = (row: ChatMessage) => ({ ...row, aside: { during: 't' } }) as ChatMessage;
  const { units } = timelineUnits([user('q'), agent('a'), aside(user('/btw')), aside(agent('b'))], false);
  expect(growingUnit(units)?.id).toBe('message:a');
  // With three units the aside is still unanswered and is what runs; once its answer is there, the
  // main turn is the running one again.
  const running = (upTo: number) => runningUnits(units.slice(0, upTo)).map(({ id }) => id);
  expect([running(3), running(4)]).toEqual([['message:/btw'], ['message:q', 'message:a']]);
});

test('whatever changes, the units are those of a fresh reading, and untouched ones keep their identity', () => {
  const rows = [user('q1'), agent('a1'), user('q2'), call('1'), agent('a2')];
  const before = timelineUnits(rows, true);
  // The number is how many of the five old units must survive as the same objects. A second call
  // beside call 1 changes that group alone, so 4 stay; a question put in front leaves all 5.
  const changes: [ChatMessage[], number][] = [
    [rows.with(4, agent('a2', 'a2 more')), 4],
    [rows.with(1, agent('a1', 'mended')), 4],
    [[user('q0'), ...rows], 5],
    [rows.toSpliced(4, 0, call('2')), 4],
    [rows.slice(0, 2), 2],
  ];
  for (const [next, kept] of changes) {
    const { units } = timelineUnits(next, true, before);
    expect(units).toEqual(timelineUnits(next, true).units);
    expect(units.filter((unit) => before.units.includes(unit))).toHaveLength(kept);
  }
});

test.each<[string, number, Span, Span]>([
  ['a short chat is drawn whole', 79, { start: 74, end: 79 }, { start: 0, end: 79 }],
  ['at the end', 3000, { start: 2995, end: 3000 }, { start: 2920, end: 3000 }],
  ['after a long jump', 3000, { start: 1000, end: 1006 }, { start: 963, end: 1043 }],
  ['at the top', 3000, { start: 0, end: 6 }, { start: 0, end: 80 }],
])('the window comes to rest around what is read: %s', (_, count, sight, rest) => {
  // It starts at the end of the chat, so the last two cases first jump straight to the sight and
  // grow from there.
  let span = firstSpan(count);
  // Thirty frames are enough: at the top, one frame jumps to 0–6, and 19 more at 4 units each
  // bring the end to 80.
  for (let frame = 0; frame < 30; frame++) {
    span = nextSpan(span, sight, count);
    // What is in sight has to be drawn in every frame, also while the window is still on its way.
    expect(span.start <= sight.start && span.end >= sight.end).toBe(true);
    expect(span.end - span.start).toBeLessThanOrEqual(MESSAGE_WINDOW_SIZE);
  }
  expect(span).toEqual(rest);
});
