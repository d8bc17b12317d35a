/*
 * Runs the outbox of a tab against a stubbed main process. What the outbox keeps lands in `disk`
 * and goes from there on release, while `questions` is the conversation that `settle` finds in the
 * store. A test opens a tab, sends words, and sets a turn's status, `sentAt` or `inDoubt` by hand,
 * since no engine is there to do it. The outcome is read from `disk` and from the text field.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { ChatAttachment } from '../../../shared/chat/attachment.ts';
import type { KeptMessage, SentMessage } from '../../../shared/chat/sent-message.ts';
import type { PublicConnectionConfig } from '../../../shared/engine/connection.ts';
import type { HistoryItem } from '../../../shared/history/items.ts';
import { stubApi } from '../../api.fixture.ts';
import { DraftRuntime } from '../drafts/index.ts';
import { createTurn } from '../rows/index.ts';
import { createOutbox, noteEngine, takeOverMessages } from './index.ts';

let questions: string[];
let isReadable: boolean;
const disk = new Map<string, SentMessage>();
const files = new Map<string, readonly ChatAttachment[]>();

beforeEach(() => {
  questions = [];
  isReadable = true;
  disk.clear();
  stubApi({
    keepMessage: (message: SentMessage) => void disk.set(message.id, message),
    keepMessageFiles: (id: string, attached: readonly ChatAttachment[]) => void files.set(id, attached),
    releaseMessages(ids: string[]) {
      for (const id of ids) disk.delete(id);
    },
    followSessions: () => [],
    // Ids count from 1, so every question lies behind a place whose `after` is 0.
    async getSessionMessagesSlice() {
      if (!isReadable) throw new Error('no line');
      return {
        items: questions.map((content, n): HistoryItem => ({ kind: 'user', id: n + 1, content, timestamp: 5 })),
      };
    },
  });
});

/**
 * The conversation already has a name, so whatever is kept belongs to 's' from the start. `send`
 * only keeps the words and ties a turn to them: until a test sets `sentAt`, the message hasn't
 * left.
 */
function openTab() {
  const draft = new DraftRuntime().bindRun('run', 'default');
  const outbox = createOutbox('run', () => ({ profile: 'default', sessionId: 's', draft }));
  const send = (id: string, text: string) => {
    const turn = createTurn('user');
    outbox.keep(id, { text, attachments: [] });
    outbox.carry(id, turn);
    return turn;
  };
  const type = (text: string) => draft.update({ text }, draft.read()?.revision ?? 0);
  return { outbox, draft, send, type, field: () => draft.read()?.text };
}

test('what is sent knows its place behind what was read, and behind the same words that were taken since', () => {
  const { outbox, send } = openTab();
  // Has to come before the first send: while a turn is under way, `noteRead` changes nothing.
  outbox.noteRead(7);
  const places = () => [...disk.values()].map(({ place }) => [place?.after, place?.taken]);
  const first = send('1', 'Go on');
  send('2', 'Go on');
  send('3', 'Other');
  expect(places()).toEqual([
    [7, 0],
    [7, 0],
    [7, 0],
  ]);
  // Taking '1' counts "Go on" once and raises `taken` of '2' from 0 to 1, so '2' is looked for
  // behind the question that '1' has used. "Other" has different words and stays at 0.
  first.status = 'completed';
  outbox.releaseEnded();
  expect(places()).toEqual([
    [7, 1],
    [7, 0],
  ]);
  // A new message starts from the same count, without any older one to be raised.
  send('4', 'Go on');
  expect(disk.get('4')?.place).toMatchObject({ after: 7, taken: 1 });
});

test('a message that nobody heard of comes back once the store is proved to lack it, and leaves if it turns up', async () => {
  const { outbox, send, type, field } = openTab();
  const lose = (id: string, text: string) => Object.assign(send(id, text), { status: 'failed', inDoubt: true });
  lose('1', 'One');
  lose('2', 'Two');
  questions = ['One'];
  type('Typed');
  // This releases what was stored, failed or came back, but in a microtask, hence the await. Both
  // messages are in doubt and must survive it.
  outbox.releaseSeen(); // The user goes on.
  await Promise.resolve();
  isReadable = false;
  // The read fails before anything is taken or put back, so the next look finds the same two
  // doubts.
  await expect(outbox.settle(false, true)).rejects.toThrow('no line');
  isReadable = true;
  // 'One' is in the store and settled. 'Two' is missing, but this isn't the last look, so it isn't
  // put back yet.
  expect(await outbox.settle(false, false)).toMatchObject({ news: 1, back: [] });
  expect([field(), [...disk.keys()]]).toEqual(['Typed', ['2']]);
  expect(await outbox.settle(false, true)).toMatchObject({ back: [{ text: 'Two' }] });
  expect([field(), outbox.hasDoubts()]).toEqual(['Two\n\nTyped', false]);
  // What came back is still asked about. Once the store has it, its words are taken out of the
  // field again and what the user typed stays.
  questions.push('Two');
  await outbox.settle(false, false);
  expect([field(), disk.size]).toEqual(['Typed', 0]);
});

test('a stop calls back what hasn’t left, with what was typed since behind it; the rest is the conversation’s', () => {
  const { outbox, send, type, field } = openTab();
  // With a `sentAt` the message has left, so `callBack` passes over it.
  send('1', 'Left').sentAt = 5;
  const unsent = send('2', 'Not yet');
  type('Typed');
  expect(outbox.callBack()).toEqual([unsent]);
  expect([field(), [...disk.keys()]]).toEqual(['Not yet\n\nTyped', ['1', '2']]);
});

test('a picture that was stopped before it could interrupt a turn stands in the field once', async () => {
  const { outbox, send, type, field } = openTab();
  type('Look');
  // The handler marks a picture that was to interrupt a turn. Its words never left the field, so
  // `callBack` releases the message instead of putting it in front, which would give "Look" twice.
  const turn = Object.assign(send('1', 'Look'), { onImageInterjectionAccepted() {} });
  expect(outbox.callBack()).toEqual([turn]);
  turn.status = 'interrupted';
  await outbox.settle(true, true);
  expect([field(), disk.size]).toEqual(['Look', 0]);
});

test.each([
  ['waited in the engine’s queue when the user stopped', false, 'interrupted'],
  ['was said into a turn that was stopped', true, 'interrupted'],
] as const)('what %s is the store’s, or comes back once the engine rests', async (_, joined, status) => {
  const { outbox, send, field } = openTab();
  for (const id of ['Taken', 'Dropped']) {
    const turn = send(id, id);
    if (joined) outbox.join(id, turn);
    Object.assign(turn, { status, sentAt: 5 });
  }
  // Neither step may release the two: they were stopped after they had left, and only the store
  // can tell what became of them.
  outbox.releaseEnded();
  outbox.releaseSeen();
  await Promise.resolve();
  expect([outbox.callBack(), outbox.endsWithTurn(false)]).toEqual([[], true]);
  questions = ['Taken'];
  // `news` is 0 although 'Taken' was found, because stopped messages aren't counted as news.
  expect(await outbox.settle(true, true)).toMatchObject({ news: 0, back: [{ text: 'Dropped' }] });
  expect([field(), [...disk.keys()]]).toEqual(['Dropped', ['Dropped']]);
});

test('while the engine is at one of two that say the same, nobody can tell whose question it has', async () => {
  const { outbox, send, field } = openTab();
  Object.assign(send('1', 'Go on'), { status: 'interrupted', sentAt: 5 });
  const second = Object.assign(send('2', 'Go on'), { sentAt: 6 });
  // From here on '2' is under way, so `settle` gives up without a verdict: the one stored "Go on"
  // could belong to either.
  second.onBegun?.();
  questions = ['Go on'];
  await outbox.settle(true, true);
  second.status = 'completed';
  // Taking '2' raises `taken` of '1' to 1. The store's only "Go on" is skipped for it, so '1' is
  // missing and comes back.
  outbox.releaseEnded();
  expect(await outbox.settle(true, true)).toMatchObject({ back: [{ text: 'Go on' }] });
  expect([field(), [...disk.keys()]]).toEqual(['Go on', ['1']]);
});

test('of two that say the same, the one that was refused comes back, not the one that is looked for', () => {
  const { outbox, send } = openTab();
  Object.assign(send('1', 'Go on'), { status: 'failed', inDoubt: true });
  const refused = Object.assign(send('2', 'Go on'), { status: 'failed' });
  // The turn decides, not the words, which would have matched '1' first.
  expect(outbox.returned('Go on', refused).text).toBe('Go on');
  expect([...disk.values()].map(({ id, isBack }) => [id, isBack])).toEqual([
    ['1', undefined],
    ['2', true],
  ]);
});

test('what came back is known as such to the next start, where it was sent to', () => {
  const { outbox, send } = openTab();
  send('1', 'Go on');
  outbox.callBack();
  expect(disk.get('1')).toMatchObject({ isBack: true, sessionId: 's' });
});

test('a picture that was taken away from a message in the field doesn’t come back at the next start', async () => {
  const { outbox, type, draft } = openTab();
  const [one, two] = ['one', 'two'].map((id) => ({
    id,
    kind: 'image' as const,
    name: `${id}.png`,
    mime: '',
    size: 1,
    dataUrl: '',
  }));
  // Only narrows the types: destructured elements may be undefined to the compiler.
  if (!one || !two) throw new Error();
  outbox.keep('1', { text: 'Look', attachments: [one, two] });
  outbox.carry('1', createTurn('user'));
  expect(outbox.callBack()).toHaveLength(1);
  await Promise.resolve(); // only then are its files kept
  // Handed over without its object, which works because the method uses no `this`.
  draft.subscribe(outbox.dropTakenAway);
  // New words alone leave both files in the field, so nothing is written again.
  type('Look here');
  expect(files.get('1')).toEqual([one, two]);
  draft.update({ attachments: [two] }, draft.read()?.revision ?? 0);
  expect(files.get('1')).toEqual([two]);
});

test('the browser keeps what the main process has not confirmed, and no longer', async () => {
  const { outbox, send } = openTab();
  send('read', 'Read');
  await vi.waitFor(() => expect(disk.has('read')).toBe(true));
  const takeOver = vi.fn((unread: SentMessage[]) => unread);
  // From here on the main process never confirms, so 'gone' and 'unread' stay with the browser
  // until they are released or taken over.
  stubApi({ keepMessage: () => new Promise(() => {}), takeOverMessages: takeOver });
  send('gone', 'Given up');
  outbox.release('gone');
  outbox.release('read');
  const connect = (remoteUrl: string) => noteEngine({ mode: 'remote', remoteUrl } as PublicConnectionConfig);
  connect('https://lab.example/v1');
  send('unread', 'Unread');
  // `moved` writes 'unread' again while another engine is connected, yet it must stay with the
  // engine that it was first sent to.
  connect('https://other.example');
  outbox.moved();
  const unread = { id: 'unread', text: 'Unread', sessionId: 's', engine: 'https://lab.example' };
  // A takeover that fails must not lose the message: the next call hands it over again, and only
  // after that is nothing left.
  takeOver.mockImplementationOnce(() => {
    throw new Error('quitting');
  });
  await expect(takeOverMessages()).rejects.toThrow('quitting');
  expect(await takeOverMessages()).toMatchObject([unread]);
  expect(await takeOverMessages()).toEqual([]);
});

test('what came back and is sent once more stands behind what the page has read', () => {
  const { outbox, send } = openTab();
  const message = {
    id: '1',
    runId: 'r',
    profile: 'default',
    sessionId: 's',
    sentAt: 1,
    text: 'Go on',
    attachments: [],
    place: { after: 0, taken: 0, known: [] },
  };
  // Adopted words have no turn and count as returned, so they don't keep `noteRead` from moving on
  // to 7.
  outbox.adopt([message]);
  outbox.noteRead(7);
  send('2', 'Go on');
  expect(disk.get('2')?.place).toMatchObject({ after: 7, taken: 0 });
});

test('a tab that is closed leaves only what nobody knows of, for whoever opens its conversation again', () => {
  const { outbox, send } = openTab();
  send('1', 'Answered').status = 'failed';
  // Neither sent nor joined to a turn, so `leave` can drop it without asking the store.
  send('3', 'Withdrawn').status = 'interrupted';
  Object.assign(send('2', 'Lost'), { status: 'failed', inDoubt: true });
  const left: KeptMessage[] = outbox.leave();
  expect([left.map(({ text }) => text), [...disk.keys()]]).toEqual([['Lost'], ['2']]);
  const again = openTab().outbox;
  again.adopt(left, 'in-doubt');
  expect(again.hasDoubts()).toBe(true);
});
