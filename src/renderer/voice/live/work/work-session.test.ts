/*
 * Runs the work session against a fake chat and records what it submits, sends and traces. Each
 * test plays the service's events for a delegation, then acts as the chat by adding rows and
 * giving receipts, and reads the outcome from the tool results that were sent. Together the tests
 * check which orders are refused, that a task is answered once and at the right time, how
 * corrections depend on the state of their task, and what ceases with the call.
 */
import { expect, test, vi } from 'vitest';
import { type ChatMessage, type ChatTurn, createTurn } from '../../../conversation/index.ts';
import type { CallEvent } from '../peer/protocol.ts';
import { createLiveWorkSession } from './work-session.ts';

/**
 * The session reads this chat object afresh at every change, so a test steers it by replacing the
 * rows or the busy flag. The chat starts busy, as if a turn were running.
 */
function call() {
  const chat = { rows: [] as ChatMessage[], busy: true };
  const [turns, sent, stages]: [ChatTurn[], CallEvent[], string[]] = [[], [], []];
  const onLimit = vi.fn();
  const work = createLiveWorkSession({
    read: () => chat,
    submit: (_, turn) => void turns.push(turn),
    send: (event) => sent.push(event),
    onFailure() {},
    onLimit,
    trace: (stage) => stages.push(stage),
  });

  // Plays a whole delegation: its announcement with response r, the response's creation, its items
  // and its end. Items override fields of a valid call, and another responseId makes the creation
  // contradict the announcement.
  function delegate(id: string, items: object[] = [{}], ending = 'completed', responseId = 'r') {
    const usual = {
      type: 'function_call',
      name: 'submit_to_ostrel',
      status: 'completed',
      call_id: id,
      arguments: '{"request":"Do it"}',
    };
    work.event({ type: 'session.delegation.created', delegation: { id, target: 'responses', response_id: 'r' } });
    for (const event of [
      { type: 'response.created', response: { id: responseId } },
      ...items.map((item) => ({ type: 'response.output_item.done', item: { ...usual, ...item } })),
      { type: `response.${ending}`, response: { id: 'r' } },
    ])
      work.event({ type: 'response.event', delegation_id: id, event });
  }
  function show(...rows: ChatMessage[]) {
    chat.rows = [...chat.rows, ...rows];
    work.observe();
  }
  // The row comes before the receipt, so it is the receipt that lets the session find the task in
  // the chat.
  function accept(turn: ChatTurn) {
    show({ id: turn.userId, role: 'user', content: 'Do it', turnId: turn.turnId });
    turn.onVoiceReceipt?.('accepted');
  }
  // Only tool outputs have an item, so updates and notes drop out.
  const results = () => sent.flatMap(({ item }) => (item ? JSON.parse((item as { output: string }).output) : []));
  return { work, chat, turns, sent, stages, onLimit, delegate, show, accept, results };
}

const amendment = (of: string, more = {}) => ({
  name: 'amend_ostrel_task',
  arguments: JSON.stringify({ request: 'Otherwise', original_delegation_id: of, ...more }),
});

// Each case spoils one thing in an otherwise valid delegation. Invalid-call may be traced only
// once, although some cases go on sending events after the mistake.
test.each<[string, object[], string?, string?]>([
  ['another response', [{}], 'completed', 'other'],
  ['a response that broke off', [{}], 'incomplete'],
  ['an unknown tool', [{ name: 'run' }]],
  ['half of its arguments', [{ arguments: '{"request":"Do' }]],
  ['a blank request', [{ arguments: '{"request":" "}' }]],
  ['two requests', [{}, { arguments: '{"request":"More"}' }]],
  ['a correction of itself', [amendment('a')]],
  ['a third argument', [amendment('b', { force: true })]],
])('a delegation with %s starts nothing', (_, ...given) => {
  const { delegate, turns, stages } = call();
  delegate('a', ...given);
  expect([turns, stages]).toEqual([[], ['delegation-received', 'invalid-call']]);
});

test('the thirtieth delegation is the last', () => {
  const { delegate, turns, onLimit } = call();
  // The thirtieth still becomes a turn and sets off the limit; the thirty-first does neither.
  for (let count = 0; count < 31; count++) delegate(`d${count}`);
  expect([turns.length, onLimit.mock.calls.length]).toEqual([30, 1]);
});

test('a result is handed over once the turn has really ended, and only once', () => {
  const { delegate, turns, accept, show, results } = call();
  delegate('a');
  const [turn] = turns as [ChatTurn];
  accept(turn);
  // Neither the redirect nor the aside starts a next turn, so the early text must not be taken for
  // the result while the chat is busy.
  show(
    { id: 'early', role: 'agent', content: 'Looking.', turnId: turn.turnId },
    { id: createTurn('user-redirect').userId, role: 'user', content: 'Otherwise', turnId: 'correction' },
    { id: createTurn('user-btw').userId, role: 'user', content: 'By the way', turnId: 'side', aside: {} },
  );
  show({ id: 'last', role: 'agent', content: ' Done. ', turnId: turn.turnId });
  expect(results()).toEqual([]);
  // The chat is still busy, but a real next turn now follows the last text, which makes that text
  // final.
  show({ id: 'next', role: 'user', content: 'Next', turnId: 'next' });
  // Observing again without a change, and then a late receipt, must not yield a second result.
  show();
  turn.onVoiceReceipt?.('unconfirmed');
  expect(results()).toEqual([{ status: 'completed', message: 'Done.' }]);
});

// The same correction is tried in three states of its task. Before the receipt it is unconfirmed
// and never reaches the corrector, while the task runs it is received, and after the end it is not
// current.
test('a correction reaches only a task that is running; its tool is offered just as long', async () => {
  const { chat, delegate, turns, accept, show, results, sent } = call();
  const correct = vi.fn(async () => 'received' as const);
  delegate('a');
  const [turn] = turns as [ChatTurn];
  delegate('early', [amendment('a')]);
  turn.onVoiceExecution?.(correct);
  accept(turn);
  delegate('timely', [amendment('a')]);
  // Corrections are answered asynchronously, so both answers have to be awaited before the task is
  // ended; otherwise the order of results could change.
  await expect.poll(results).toHaveLength(2);
  chat.busy = false;
  show({ id: 'last', role: 'agent', content: '', turnId: turn.turnId, interrupted: true, localOnly: true });
  delegate('late', [amendment('a')]);
  await expect
    .poll(() => results().map(({ status }) => status))
    .toEqual(['unconfirmed', 'received', 'interrupted', 'not-current']);
  expect(correct.mock.calls).toEqual([['timely', 'Otherwise']]);
  const updates = sent.filter(({ type }) => type === 'session.update');
  // Two updates only: one that offers the tool when the task becomes correctable, and one that
  // withdraws it at the end.
  expect(updates.map((update) => JSON.stringify(update).includes('amend'))).toEqual([true, false]);
});

// The first task loses its receipt during the call and is told as unconfirmed. The second one's
// receipt comes after closing and must send nothing.
test('a task without a receipt is told as such; after the hang-up nothing is', () => {
  const { work, delegate, turns, results } = call();
  delegate('a');
  delegate('b');
  turns[0]?.onVoiceReceipt?.('unconfirmed');
  work.close();
  turns[1]?.onVoiceReceipt?.('not-submitted');
  expect(results()).toMatchObject([{ status: 'unconfirmed' }]);
});
