import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { DraftRuntime } from '../drafts/index.ts';
import { createOutbox } from '../outbox/index.ts';
import { type ChatTurn, createTurn } from '../rows/index.ts';
import { createTranscript } from '../transport/index.ts';
import { createLooking } from './looking.ts';
import { createPageStore } from './state.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A message that left just before the line was lost. What the store says of it is the test's. */
function loseMessage(end: Partial<ChatTurn> = { status: 'failed', inDoubt: true }) {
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
  outbox.keep('m', { text: 'Hello', attachments: [] });
  outbox.carry('m', turn);
  Object.assign(turn, end);
  const transcript = createTranscript([{ id: turn.userId, role: 'user', content: 'Hello', turnId: turn.turnId }]);
  const catchUp = vi.fn(async () => {});
  const look = createLooking({
    ...{ outbox, transcript, store: createPageStore('s'), tell: () => {} },
    transport: () => ({ catchUp, endLooking: () => {}, isAtRest: async () => line.isAtRest }),
    now: () => ({ profile: 'default', engineIsOurs: true, isAway: () => line.isAway }),
    lease: () => () => true,
  });
  void look();
  const stands = () => [draft.read()?.text, transcript.rows().length];
  return { line, stands, catchUp, after: (seconds: number) => vi.advanceTimersByTimeAsync(1000 * seconds) };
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

test('what a stop took out of the engine’s queue comes back as soon as the engine rests', async () => {
  const { line, stands, after } = loseMessage({ status: 'interrupted' });
  line.isAtRest = false;
  await after(3);
  expect(stands()).toEqual(['', 1]);
  line.isAtRest = true;
  await after(2);
  expect(stands()).toEqual(['Hello', 0]);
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
