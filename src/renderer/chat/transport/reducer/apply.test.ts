/*
 * Replays sequences of engine events through `applyDashboardStreamEvent` and compares the
 * resulting rows, written as short strings, with the expected ones. Small builders make the
 * events, `play` folds them over a transcript that starts with one question, and `read` turns what
 * follows that question into text. The later tests look at what the strings hide: row identity,
 * image recovery data and findings on a tool call. The last one sends the same tool steps down two
 * paths, written in place and applied to cloned rows, and expects equal transcripts.
 */
import { expect, test } from 'vitest';
import { type BubbleMessage, type ChatMessage, createTurn } from '../../rows/index.ts';
import { createTranscript } from '../transcript.ts';
import { applyDashboardStreamEvent, type StreamOptions, type StreamState, stepOf } from './apply.ts';
import { takeToolEvent } from './tool-rows.ts';

/**
 * Shared by the tests as the active turn. It has to be running: the recovery offer for too many
 * images depends on that status.
 */
const turn = createTurn('user');
const question: BubbleMessage = { id: turn.userId, role: 'user', content: 'Q', turnId: turn.turnId };

type Step = [type: string, payload: object];

/**
 * Carries the whole state from step to step, so `reasoningSegmentClosed` affects the next event as
 * it does in a live stream. The clock is fixed at 1, and `options` is spread last so that a test
 * can replace the turn. Rows passed in must begin with the question, because `read` drops the
 * first row.
 */
function play(steps: Step[], options: StreamOptions = {}, rows: readonly ChatMessage[] = [question]): StreamState {
  let state: StreamState = { messages: rows, reasoningSegmentClosed: false };
  for (const [type, payload] of steps) {
    state = applyDashboardStreamEvent(state, { type, payload }, { activeTurn: turn, now: 1, ...options });
  }
  return state;
}

/** The rows after the question, each as it reads. */
const read = ({ messages }: StreamState) =>
  messages.slice(1).map((row) => {
    // The marks used in the expectations: brackets for a thought, `=` for a tool's result,
    // `unseen` for a call whose observation has ended, and `…` for a bubble still being written.
    if (row.kind === 'reasoning') return `(${row.text})`;
    if (row.kind === 'tool_call') return `${row.name} ${row.status}${row.observationEnded ? ' unseen' : ''}`;
    if (row.kind === 'tool_result') return `= ${row.content}`;
    // Bubbles have no `kind`. Another sort of row shows its kind, so an unexpected one fails the
    // comparison instead of vanishing.
    return row.kind === undefined ? `${row.content}${row.pending ? '…' : ''}` : row.kind;
  });

const say = (text: string): Step => ['message.delta', { text }];
const think = (text: string): Step => ['reasoning.delta', { text }];
const interim = (text: string, more = {}): Step => ['message.interim', { text, ...more }];
const begin = (tool_id: string): Step => ['tool.start', { tool_id, name: 'terminal', args: { command: 'ls' } }];
/**
 * Passing `more` replaces the default result as a whole. `{ status: 'failed' }` therefore carries
 * no result, and the failed call is expected without a `=` row.
 */
const end = (tool_id: string, more: object = { result: 'a.txt' }): Step => [
  'tool.complete',
  { tool_id, name: 'terminal', ...more },
];
const complete = (text: string, more = {}): Step => ['message.complete', { text, status: 'completed', ...more }];

// A case is its name, the events and the rows expected after the question. The final text covers
// the whole answer, so what earlier bubbles show is taken off: with "One", a thought and " tw" on
// screen, "One two." leaves "two." for the last bubble.
test.each<[string, Step[], string[]]>([
  ['pieces of an answer join', [say('Hel'), say('lo')], ['Hello…']],
  [
    'a step ends the bubble and the thought before it',
    [think('Hm'), say('I look.'), begin('a'), end('a'), think('So'), say('Done')],
    ['(Hm)', 'I look.…', 'terminal completed', '= a.txt', '(So)', 'Done…'],
  ],
  ['the end takes the whole text', [say('Hel'), complete(' Hello. ')], ['Hello.']],
  [
    'the end leaves nothing as still being written',
    [say('I look.'), begin('a'), end('a'), say('Do'), complete('Done.')],
    ['I look.', 'terminal completed', '= a.txt', 'Done.'],
  ],
  [
    'an answer after a step gets a bubble of its own',
    [say('I look.'), begin('a'), end('a'), complete('Done.')],
    ['I look.', 'terminal completed', '= a.txt', 'Done.'],
  ],
  [
    'a thought in the middle of an answer',
    [say('One '), think('Hm'), say('two.'), complete('One two.')],
    ['One ', '(Hm)', 'two.'],
  ],
  [
    'a thought before the end of an answer that wasn’t streamed',
    [say('One'), think('Hm'), say(' tw'), complete('One two.')],
    ['One', '(Hm)', 'two.'],
  ],
  [
    'an answer that only repeats what was said before its step',
    [say('Yes'), begin('a'), complete('Yes')],
    ['Yes', 'terminal running unseen', 'Yes'],
  ],
  ['a call whose result never came', [begin('a'), complete('Done.')], ['terminal running unseen', 'Done.']],
  ['a failed call', [begin('a'), end('a', { status: 'failed' })], ['terminal failed']],
  ['a repeated result', [begin('a'), end('a'), end('a')], ['terminal completed', '= a.txt']],
  ['an interim text is never written on', [interim('First.'), interim('First.'), say('Then')], ['First.', 'Then…']],
  ['an interim text that was streamed', [say('First.'), interim('First.', { already_streamed: true })], ['First.…']],
  [
    'a previewed answer is completed in place',
    [interim('Answer:'), complete('Answer: 42', { response_previewed: true })],
    ['Answer: 42'],
  ],
  ['reasoning that comes with the answer', [complete('Yes.', { reasoning: 'Because' })], ['(Because)', 'Yes.']],
  ['reasoning that is the answer', [complete('Yes, it is.', { reasoning: 'Yes,' })], ['Yes, it is.']],
  ['reasoning that was the answer', [think('Yes, it'), complete('Yes, it is.')], ['Yes, it is.']],
  ['a status word is no thought', [think('Thinking...'), think('(empty)')], []],
  ['the question has a row of its own', [['tool.start', { name: 'clarify' }]], []],
  [
    'events that nobody knows',
    [
      ['from.the.future', {}],
      ['message.delta', 'no object' as never],
    ],
    [],
  ],
])('%s', (_, steps, rows) => expect(read(play(steps))).toEqual(rows));

// The final text is compared with what stood before the user's words. "One two three" continues
// "One", so "two three" remains; "Two." doesn't repeat it and stands whole; a final "One" leaves
// nothing over, so no second bubble appears.
test.each([
  ['goes on', ['One', ' two'], 'One two three', ['One', 'Faster', 'two three']],
  ['begins anew', ['One', 'Two'], 'Two.', ['One', 'Faster', 'Two.']],
  ['was whole', ['One', ''], 'One', ['One', 'Faster']],
  ['comes whole and is another', ['One', ''], 'Two', ['One', 'Faster', 'Two']],
])('what the user says into a turn parts its answer, which then %s', (_, [before = '', after = ''], text, rows) => {
  const { messages } = play([say(before)]);
  const { userId: id, turnId } = createTurn('user-redirect');
  // The inserted message has a turn id of its own, while `play` goes on with the first turn as the
  // active one.
  const steered = [...messages, { ...question, id, turnId, content: 'Faster' }];
  expect(read(play([say(after), complete(text)], {}, steered))).toEqual(rows);
});

test.each([
  ['ran while the line was lost', { observationEnded: true as const }],
  ['was read from the store', { turnId: undefined, status: undefined }],
])('the end of a step that %s stands at that step, whatever was said since', (_, state) => {
  const { messages } = play([begin('a')]);
  const lost = messages.map((row) => (row.kind === 'tool_call' ? { ...row, ...state } : row)) as ChatMessage[];
  const { userId: id, turnId } = createTurn('user-approve');
  const since: BubbleMessage = { id, role: 'user', content: '/approve', turnId };
  // The question, the call and "/approve" make three rows, and `startIndex` is 3: the later turn
  // begins behind them. The result must still find its call by the tool id.
  const later = { activeTurn: { ...createTurn('engine'), startIndex: lost.length + 1 } };
  expect(read(play([end('a')], later, [...lost, since]))).toEqual(['terminal completed', '= a.txt', '/approve']);
});

test('text from a far engine appears when it is whole', () => {
  expect(read(play([say('Do')], { renderAssistantDeltas: false }))).toEqual([]);
  expect(read(play([say('Do'), complete('Done.')], { renderAssistantDeltas: false }))).toEqual(['Done.']);
  const step = [say('I look.'), interim('I look.', { already_streamed: true }), begin('a'), end('a')];
  expect(read(play([...step, say('Do'), complete('Done.')], { renderAssistantDeltas: false }))).toEqual([
    'I look.',
    'terminal completed',
    '= a.txt',
    'Done.',
  ]);
});

test('what an event leaves alone stays the same record', () => {
  const before = play([say('One'), begin('a')]);
  // Progress replaces the call's row alone; the question and the bubble must stay the same
  // objects.
  const after = applyDashboardStreamEvent(before, { type: 'tool.progress', payload: { tool_id: 'a' } }, { now: 2 });
  expect(after.messages.map((row, index) => row === before.messages[index])).toEqual([true, true, false]);
  expect(applyDashboardStreamEvent(after, { type: 'thinking.delta', payload: { text: 'x' } })).toBe(after);
});

test('too many images: the answer offers what can be done', () => {
  const image_count_limit = {
    limit: 5,
    request_image_count: 7,
    provider: 'p',
    model: 'm',
    provider_error: 'too many',
    automatic_retry: false,
    recovery: 'reduce_images_or_compact_and_retry',
  };
  const refused = complete('', { status: 'error', failure_reason: 'image_count_limit', image_count_limit });
  expect(play([refused]).messages[1]).toMatchObject({ imageCountRecovery: image_count_limit });
  // Once the turn is no longer running, the same event must add no row, so the question stands
  // alone.
  const over = { ...turn, status: 'interrupted' as const };
  expect(play([refused], { activeTurn: over }).messages).toHaveLength(1);
});

/**
 * Defaults to a high risk in an unredacted web search. The call is at index 1, behind the
 * question.
 */
const riskOf = (more: object) => {
  const report = { tool_id: 'a', name: 'web_search', risk: 'high', redacted: false, ...more };
  const call = play([begin('a'), ['tool.output_risk', report]]).messages[1];
  return call?.kind === 'tool_call' ? call.injectionFindings : undefined;
};

// Invisible characters alone give no warning for a plain web search. Redaction, a `source` or
// another tool's name each bring the finding back, and an empty finding is dropped.
test.each<[string, object, readonly string[] | undefined]>([
  ['orders in a page', { findings: ['ignore_previous', ''] }, ['ignore_previous']],
  ['only invisible characters in a page', { findings: ['invisible_unicode_U+200B'] }, undefined],
  ['the same, taken out', { findings: ['invisible_unicode_U+200B'], redacted: true }, ['invisible_unicode_U+200B']],
  ['the same with more to say', { findings: ['invisible_unicode_U+200B'], source: 'x' }, ['invisible_unicode_U+200B']],
  ['the same in a file', { findings: ['invisible_unicode_U+200B'], name: 'read' }, ['invisible_unicode_U+200B']],
  ['a low risk', { findings: ['x'], risk: 'low' }, undefined],
])('a warning on a tool’s output: %s', (_, report, findings) => expect(riskOf(report)).toEqual(findings));

test('steps that are written in place read as those of fresh rows, whoever looks and writes meanwhile', () => {
  // A fixed seed makes each run play the same sequence. An added or moved `pick` shifts the
  // numbers after it.
  let seed = 7;
  const pick = (count: number) => {
    seed = (seed * 16807) % 2147483647;
    return seed % count;
  };
  const transcript = createTranscript([question], () => {});
  let fresh: readonly ChatMessage[] = [question];
  for (let count = 0; count < 500; count++) {
    const kind = pick(40);
    if (kind === 0) {
      const row: BubbleMessage = { id: `user-${count}`, role: 'user', content: 'Next' };
      transcript.update((rows) => [...rows, row]);
      fresh = [...fresh, row];
    } else {
      // Ids reach back up to five rounds, so starts and results repeat, overlap or come without
      // their partner. In round 2 a pick of 4 would give -2, which is raised to `c0`.
      const call = `c${Math.max(0, count - pick(6))}`;
      const [type, payload] = pick(2) ? begin(call) : end(call, { result: `${pick(3)}` });
      const step = stepOf(type, payload as Record<string, unknown>);
      if (step) transcript.write((rows) => takeToolEvent(rows, step, 1, 'turn'));
      // Copies of the rows are new to whatever remembers rows.
      const state = { messages: structuredClone(fresh), reasoningSegmentClosed: false };
      // The turn id and the time must match those given to `takeToolEvent`, or the two transcripts
      // would differ for reasons outside this test.
      const activeTurn = { ...turn, turnId: 'turn' };
      fresh = applyDashboardStreamEvent(state, { type, payload }, { activeTurn, now: 1 }).messages;
    }
    if (pick(10) > 0) continue;
    // A list already handed out must not change when a later write pushes a row. The copy records
    // what it held, and the extra row is then removed so that both sides stay comparable.
    const seen = transcript.rows();
    const before = [...seen];
    transcript.write((rows) => rows.push({ id: `last-${count}`, role: 'agent', content: '' }));
    expect(seen).toEqual(before);
    transcript.update((rows) => rows.slice(0, -1));
  }
  expect(transcript.rows()).toEqual(fresh);
  expect(new Set(fresh.map(({ id }) => id)).size).toBe(fresh.length);
});
