/*
 * Runs findLost against a stubbed store and checks which messages it reports as lost and which
 * conversation it settles on. The first table matches on the same machine, where little clock
 * slack is allowed; the second passes `false` for another machine and varies the place that a
 * message carries. The single tests after them cover repeated searches, compression, paging and a
 * failing store.
 */
import { expect, test, vi } from 'vitest';
import type { KeptMessage } from '../../../shared/chat/sent-message.ts';
import type { HistoryItem } from '../../../shared/history/items.ts';
import { stubApi } from '../../api.fixture.ts';
import { findLost } from './lost-messages.ts';

/**
 * The id joins text and time, so a row can name a lost message as "Hi@100". By default nothing was
 * read before it, and no session is named.
 */
const sent = (text: string, sentAt: number, more: Partial<KeptMessage> = {}): KeptMessage => ({
  id: `${text}@${sentAt}`,
  runId: 'r',
  profile: 'default',
  sessionId: null,
  sentAt,
  text,
  place: { after: 0, taken: 0, known: [] },
  attachments: [],
  ...more,
});
/**
 * The id is ten times the timestamp unless given: 90.5 becomes 905 and 100.5 becomes 1005. The
 * places further down refer to these ids.
 */
const asked = (content: string, timestamp: number, id = Math.round(10 * timestamp)): HistoryItem => ({
  kind: 'user',
  id,
  content,
  timestamp,
});

/** Conversations by their ids, the newest first; `later` says under which id one goes on. */
function store(conversations: Record<string, HistoryItem[]>, later: Record<string, string> = {}) {
  // An id that isn't in `conversations` gives no items and no followed session, like a
  // conversation that was never stored. No slice has an `earlier` cursor, so one read ends the
  // search.
  stubApi({
    getSessionMessagesSlice: (id: string) => ({ items: conversations[id] ?? [] }),
    followSessions: ([id = '']: string[]) =>
      conversations[id] ? [{ askedId: id, session: { id: later[id] ?? id } }] : [],
    // Limit and offset are ignored: with fewer than 30 entries the first page is also the last.
    listSessions: () =>
      Object.entries(conversations).map(([id, [first]]) => ({
        id,
        title: null,
        startedAt: first && 'timestamp' in first ? first.timestamp : 0,
      })),
  });
}

const goOn = [asked('Go on', 90.5), asked('Go on', 100.5)];

// The last two columns are the ids of the lost messages and the conversation found. For "First" at
// 100, sessions count from 99.95 with a second's grace: "b" at 99 still passes and is read first,
// but holds neither message, so "a" is read next. One begun at 50 is dropped unread.
test.each<[string, Record<string, HistoryItem[]>, KeptMessage[], string[], string | undefined]>([
  [
    'files and pictures don’t hide it',
    { s: [asked('@file:/a.txt\n\nRead\n@image:/b.png', 100.2)] },
    [sent('Read', 100, { sessionId: 's' })],
    [],
    's',
  ],
  [
    'a command is known by its prompt',
    { s: [asked('Long prompt', 101)] },
    [sent('/skill', 100, { sessionId: 's', prompt: 'Long prompt' })],
    [],
    's',
  ],
  [
    'a failure that was noted is no question',
    { s: [asked('Old', 50), asked('Hi', 100.1, -800_000_000)] },
    [sent('Hi', 100, { sessionId: 's' })],
    ['Hi@100'],
    's',
  ],
  [
    'a conversation that was never stored is a new chat',
    {},
    [sent('Hi', 100, { sessionId: 's' })],
    ['Hi@100'],
    undefined,
  ],
  [
    'one that was never named is found by its first message',
    { b: [asked('Other', 99)], a: [asked('First', 100.1)] },
    [sent('First', 100), sent('Second', 101)],
    ['Second@101'],
    'a',
  ],
  ['a new chat that never began', { b: [asked('First', 50)] }, [sent('First', 100)], ['First@100'], undefined],
])('%s', async (_, conversations, messages, lost, conversation) => {
  store(conversations);
  const found = await findLost(messages, true);
  expect([found.messages.map(({ id }) => id), found.conversation?.id]).toEqual([lost, conversation]);
});

/**
 * `question` is the id of the last question read before sending. With 905 and one taken, only 1005
 * lies behind it and is already spoken for, so the message is lost.
 */
const after = (question: number, taken: number, known: string[] = []) => ({
  place: { after: question, taken, known },
});

const hasLeft = 'into-turn';
/**
 * Its id lies behind question 1005, so the words can be found here although no new question holds
 * them.
 */
const step: HistoryItem = {
  ...{ kind: 'tool_result', id: 1006, timestamp: 101, callId: 'c', name: 'terminal' },
  content: 'Done\n\nGo on',
};

// The last column is how many messages are lost.
test.each<[string, Record<string, HistoryItem[]>, Partial<KeptMessage>[], number]>([
  ['the same words before it are no proof', { s: goOn }, [{ sessionId: 's', ...after(905, 1) }], 1],
  ['nor those that were read before', { s: goOn }, [{ sessionId: 's', ...after(1005, 0) }], 1],
  ['a clock that is hours off hides nothing', { s: goOn }, [{ sessionId: 's', sentAt: 9000, ...after(905, 0) }], 0],
  [
    'each question still counts for one',
    { s: goOn },
    [
      { sessionId: 's', ...after(0, 0) },
      { sessionId: 's', ...after(0, 1) },
      { sessionId: 's', ...after(0, 1) },
    ],
    1,
  ],
  [
    'a step’s result may hold what was said',
    { s: [...goOn, step] },
    [{ sessionId: 's', ...after(1005, 0), hasLeft }],
    0,
  ],
  ['a new chat isn’t one that the window knew', { a: goOn }, [after(0, 0, ['a'])], 1],
  ['but may be another', { b: goOn.slice(1), a: goOn.slice(0, 1) }, [after(0, 0, ['a'])], 0],
])('on another machine the place decides: %s', async (_, conversations, messages, lost) => {
  store(conversations);
  // Text and time are the same for all of them, so each gets an id of its own.
  const found = await findLost(
    messages.map((more, n) => sent('Go on', 100, { id: `m${n}`, ...more })),
    false,
  );
  expect(found.messages).toHaveLength(lost);
});

test('what was lost once is still lost when the question of its namesake has been settled', async () => {
  store({ s: goOn });
  // Only question 1005 lies behind 905, so it can answer for one of the two.
  const twins = ['a', 'b'].map((id) => sent('Go on', 100, { id, sessionId: 's', ...after(905, 0) }));
  const { messages } = await findLost(twins, false);
  // The first search moves the place of "b" to 1005, the last question read. Without that, the
  // second search would give it the question that "a" had claimed.
  expect([messages, (await findLost(messages, false)).messages].map((all) => all.map(({ id }) => id))).toEqual([
    ['b'],
    ['b'],
  ]);
});

// A message that is back isn't searched for: with no open one left, findLost returns before it
// lists any session, though "a" holds the same words.
test('what stood in the field again is nobody else’s question', async () => {
  store({ a: goOn });
  const found = await findLost([sent('Go on', 90, { isBack: true })], false);
  expect([found.messages.length, found.conversation]).toEqual([1, undefined]);
});

test('the turn that went along with a compression counts once', async () => {
  const summary: HistoryItem = { kind: 'context_compaction', id: 1100, content: 'Summary', timestamp: 110 };
  store({ s: goOn, t: [summary, asked('Go on', 111)] }, { s: 't' });
  // Both questions in "s" are taken. If the copy at 111 counted as a third, it would answer for
  // this message and nothing would be lost.
  const found = await findLost([sent('Go on', 112, { sessionId: 's', ...after(0, 2) })], true);
  expect(found.messages).toHaveLength(1);
});

test('a conversation that went on after a compression is searched in both parts', async () => {
  store({ s: [asked('One', 100.1)], t: [asked('Two', 102.1)] }, { s: 't' });
  const messages = ['One', 'Two', 'Three'].map((text, n) => sent(text, 100 + 2 * n, { sessionId: 's' }));
  const found = await findLost(messages, true);
  // The conversation is the later part, "t", not the "s" that the messages name.
  expect([found.messages.map(({ text }) => text), found.conversation?.id]).toEqual([['Three'], 't']);
});

test('a conversation is searched back to what was read before, and found behind others that began later', async () => {
  // The cursor's id 5 is greater than the place 0, so the older slice is read as well.
  const slices = [{ items: [asked('Go on', 200)], earlier: { id: 5, time: 150, imageRoom: 0 } }, { items: goOn }];
  // With 40 newer sessions, "a" comes only on the second page of 30. Sorted by start it is the
  // first candidate, so the limit of ten doesn't cut it off.
  const others = Array.from({ length: 40 }, (_, n) => ({ id: `job-${n}`, title: null, startedAt: 1000 - n }));
  stubApi({
    getSessionMessagesSlice: (id: string, _: string, from?: unknown) =>
      id === 'a' ? slices[from ? 1 : 0] : { items: [] },
    listSessions: (limit: number, offset: number) =>
      [...others, { id: 'a', title: null, startedAt: 100.4 }].slice(offset, offset + limit),
  });
  const found = await findLost([sent('Go on', 100), sent('Go on', 199)], true);
  expect([found.messages, found.conversation?.id]).toEqual([[], 'a']);
});

test('a store that can’t be read decides nothing', async () => {
  // The rejected read must pass through findLost even though followSessions answers.
  stubApi({ followSessions: () => [], getSessionMessagesSlice: vi.fn().mockRejectedValue(new Error('no line')) });
  await expect(findLost([sent('Hi', 100, { sessionId: 's' })], false)).rejects.toThrow('no line');
});
