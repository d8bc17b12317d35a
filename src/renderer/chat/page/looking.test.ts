import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { DraftRuntime } from '../drafts/index.ts';
import { createOutbox } from '../outbox/index.ts';
import { type ChatMessage, type ChatTurn, createTurn } from '../rows/index.ts';
import { createTranscript } from '../transport/index.ts';
import { createLooking } from './looking.ts';
import { createPageStore } from './state.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A message that left just before the line was lost, or its page. What the store says of it is the test's. */
function loseMessage(
  end: Partial<ChatTurn> | 'page' = { status: 'failed', inDoubt: true },
  stored: ChatMessage[] = [],
) {
  const line = { isReadable: true, isAtRest: true, isAway: false, questions: [] as string[] };
  stubApi({
    keepMessage: () => {},
    releaseMessages: () => {},
    withdrawSessionLocalErrors: () => {},
    followSessions: () => [],
    async getSessionMessagesSlice() {
      if (!line.isReadable) throw new Error('no line');
      return { items: line.questions.map((content, n) => ({ kind: 'user', id: n + 1, content })) };
    },
  });
  const draft = new DraftRuntime().bindRun('r', 'default');
  const outbox = createOutbox('r', () => ({ profile: 'default', sessionId: 's', draft }));
  const turn = createTurn('user');
  const message = { text: 'Hello', attachments: [] };
  if (end === 'page') {
    const sent = { id: 'm', runId: 'r', profile: 'default', sessionId: 's', sentAt: 1, hasLeft: 'alone' as const };
    outbox.adopt([{ ...sent, ...message, place: { after: 0, taken: 0, known: [] } }], 'in-doubt');
  } else {
    outbox.keep('m', message);
    outbox.carry('m', turn);
    Object.assign(turn, end);
  }
  const row = { id: turn.userId, role: 'user' as const, content: 'Hello', turnId: turn.turnId };
  const transcript = createTranscript(end === 'page' ? stored : [row]);
  const keepBelow = vi.fn();
  const catchUp = vi.fn(async () => true);
  const look = createLooking({
    ...{ outbox, transcript, store: createPageStore('s'), tell: () => {} },
    transport: () => ({ catchUp, keepBelow, endLooking: () => {}, isAtRest: async () => line.isAtRest }),
    now: () => ({ profile: 'default', engineIsOurs: true, isAway: () => line.isAway }),
    lease: () => () => true,
  });
  void look();
  const stands = () => [draft.read()?.text, transcript.rows().length];
  return { line, stands, catchUp, keepBelow, after: (seconds: number) => vi.advanceTimersByTimeAsync(1000 * seconds) };
}

test('it comes back only once the store was really read, the engine rests and the last look lacks it', async () => {
  const { line, stands, after } = loseMessage();
  await after(100);
  expect(stands()).toEqual(['', 1]);
  line.isAtRest = false;
  await after(60);
  Object.assign(line, { isAtRest: true, isReadable: false });
  await after(60);
  expect(stands()).toEqual(['', 1]);
  line.isReadable = true;
  await after(60);
  expect(stands()).toEqual(['Hello', 0]);
});

test.each<[string, Partial<ChatTurn> | 'page']>([
  ['a stop took out of the engine’s queue', { status: 'interrupted' }],
  ['an earlier page sent is shown, and', 'page'],
])('what %s comes back as soon as the engine rests', async (_, end) => {
  const { line, stands, after } = loseMessage(end);
  line.isAtRest = false;
  await after(3);
  expect(stands()).toEqual(['', 1]);
  line.isAtRest = true;
  await after(2);
  expect(stands()).toEqual(['Hello', 0]);
});

test.each([
  ['waits behind a question that the engine is still at', ['user'], 1],
  ['is what the engine is at, if all before it is answered', ['user', 'agent'], 0],
] as const)('what an earlier page sent %s', (_, roles, below) => {
  const stored = roles.map((role, index) => ({ id: `db-${index + 1}`, role, content: role }));
  expect(loseMessage('page', stored).keepBelow).toHaveBeenCalledTimes(below);
});

test('while another engine is connected, its store proves nothing', async () => {
  const { line, stands, after } = loseMessage();
  line.isAway = true;
  await after(600);
  expect(stands()).toEqual(['', 1]);
  line.isAway = false;
  await after(200);
  expect(stands()).toEqual(['Hello', 0]);
});

test('one that turns up stays in its conversation, which is read again', async () => {
  const { line, stands, catchUp, after } = loseMessage();
  await after(20);
  line.questions.push('Hello');
  await after(300);
  expect(stands()).toEqual(['', 1]);
  expect(catchUp).toHaveBeenCalledExactlyOnceWith(true);
});
