/*
 * Drives the real queue, submissions and outbox together against a small fake engine, on a fake
 * clock. `createPage` wires them up: a submitted text either reaches `send`, which marks the page
 * as loading, or waits until `finishTurn` clears that mark and pumps the queue. Tests steer the
 * engine through `refuse`, `redirect`, `fate` and `answered`, then compare what was sent, what
 * waits and what is still on disk. An accepted message keeps the page occupied until the test ends
 * its turn, so a test that expects the next one to go must call `finishTurn` first.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import {
  ContinuousChatBusyError,
  MODEL_OUTAGE_NOT_SUBMITTED,
  QueuedSessionResumeNotSubmittedError,
} from '../failures/index.ts';
import { createOutbox } from '../outbox/index.ts';
import { type ChatTurn, createTurn } from '../rows/index.ts';
import { ChatRunActivity } from '../runs/index.ts';
import type { RedirectOutcome } from '../transport/index.ts';
import { createRequestQueue } from './queue.ts';
import { createSubmissions, type SendOptions } from './submissions.ts';

/** A page whose engine takes one message at a time; `sent` is what reached it. */
function createPage() {
  // The queue and the submissions read these flags afresh each time they look, so a test can
  // change them in the middle of a submit.
  const page = { loading: false, outage: false, paused: false, parked: false, asked: false };
  const sent: string[] = [];
  const told: string[] = [];
  // Taken from the front, one for each attempt to send; when it is empty the engine accepts.
  const refusals: unknown[] = [];
  const activity = new ChatRunActivity();
  const engine = {
    redirect: 'unsupported' as RedirectOutcome,
    /** What the store says of a text whose receipt was lost. */
    fate: 'unknown' as RedirectOutcome | Promise<RedirectOutcome>,
    /** Whether it took the text as the answer to its question. */
    answered: false as boolean | Promise<boolean>,
    /** The next attempts fail with these, in order. */
    refuse: (...errors: unknown[]) => refusals.push(...errors),
    // The order matters: `pump` runs the next `send` synchronously, which replaces `turn` and sets
    // `loading` again. The old turn must be completed and its messages released before that.
    finishTurn() {
      page.loading = false;
      if (turn) turn.status = 'completed';
      outbox.releaseEnded();
      queue.pump();
    },
  };
  /** What another start would find. */
  const disk = new Map<string, string>();
  // A Map leaves a key in its place when it is set again, so keeping a message anew under its id
  // doesn't change the order that `onDisk` reports.
  stubApi({
    keepMessage: ({ id, text }: { id: string; text: string }) => void disk.set(id, text),
    releaseMessages(ids: string[]) {
      for (const id of ids) disk.delete(id);
    },
  });
  const outbox = createOutbox('run', () => ({ profile: 'default', sessionId: null }));
  let turn: ChatTurn | null = null;
  // A refused attempt leaves `sent` and `loading` untouched, so the page stays free for a retry.
  // An outage is returned while the other refusals are thrown, because the queue tells them apart
  // that way.
  async function send(text: string, _files?: unknown, { requestId = '' }: SendOptions = {}) {
    turn = createTurn('user');
    outbox.carry(requestId, turn);
    const refusal = refusals.shift();
    if (refusal === MODEL_OUTAGE_NOT_SUBMITTED) return MODEL_OUTAGE_NOT_SUBMITTED;
    if (refusal) throw refusal;
    sent.push(text);
    page.loading = true;
    return undefined;
  }
  const tell = (text: string) => void told.push(text);
  const queue = createRequestQueue({
    activity,
    outbox,
    conditions: () => ({ outage: page.outage, occupied: page.loading || page.paused || page.asked }),
    send: ({ text, requestId }) => send(text, [], { requestId }),
    tell,
  });
  const { handleSubmitOrQueue: submit, submitVoice } = createSubmissions({
    queue,
    activity,
    page: () => ({ ...page, turn, takesAsides: true, inTurn: page.loading || page.asked }),
    answer: async () => engine.answered,
    decide: async () => {},
    // Only `/skill` turns into a prompt here; every other command name gives nothing to send.
    runCommand: async ({ name }) => (name === 'skill' ? 'its prompt' : undefined),
    askAside: async (question) => void sent.push(`aside ${question}`),
    send,
    redirect: async () => engine.redirect,
    learnFate: async () => engine.fate,
    joined: ({ requestId, offeredTo = null }) => outbox.join(requestId, offeredTo),
    onSubmit: () => {},
    tell,
  });
  const waiting = () => queue.view().entries.map((entry) => entry.text);
  const onDisk = () => [...disk.values()];
  return { page, sent, told, activity, engine, queue, submit, submitVoice, waiting, outbox, onDisk };
}

// Retry times are compared with `performance.now()`, so the fake clock has to move that reading
// along with `setTimeout`.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());
/**
 * Even with 0 ms this lets pending promise chains run on, which a dispatch needs before its
 * outcome can be seen.
 */
const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

test('messages typed while a turn runs follow one by one, in order', async () => {
  const { sent, submit, engine, waiting } = createPage();
  await submit('one');
  await submit('two');
  await submit('three');
  expect([sent, waiting()]).toEqual([['one'], ['two', 'three']]);
  // Only the head goes: sending "two" sets `loading` again, so the pump that follows finds the
  // page occupied and leaves "three" waiting.
  engine.finishTurn();
  await settle();
  expect([sent, waiting()]).toEqual([['one', 'two'], ['three']]);
  engine.finishTurn();
  await settle();
  expect(sent).toEqual(['one', 'two', 'three']);
});

test('a busy engine is asked again after 750, 1500 and 2250 ms, then the user decides', async () => {
  const { sent, submit, engine, queue, told } = createPage();
  const busy = () => new ContinuousChatBusyError();
  // One refusal for the first attempt and one for each of the three retries. The fourth failure
  // gets no further delay, so the request is held and the user is told once.
  engine.refuse(busy(), busy(), busy(), busy());
  await submit('hello');
  for (const [delay, failures] of [
    [750, 2],
    [1500, 3],
    [2250, 4],
  ] as const) {
    // One millisecond before the delay is over the count must not have moved; the next millisecond
    // brings the retry and its failure.
    await settle(delay - 1);
    expect(queue.view().entries[0]?.busyFailures).toBe(failures - 1);
    await settle(1);
    expect(queue.view().entries[0]?.busyFailures).toBe(failures);
  }
  await settle(60_000);
  expect([sent, queue.view().stuck, told]).toEqual([[], true, [busy().message]]);
  // Resuming clears the hold and sets the failures back to 0. No refusal is left, so this attempt
  // gets through.
  queue.resumeBlockedQueue();
  await settle();
  expect([sent, queue.view().entries]).toEqual([['hello'], []]);
});

test('a prompt refused as busy keeps its place before those that came later', async () => {
  const { sent, submit, engine, waiting, queue } = createPage();
  await submit('one');
  await submit('two');
  await submit('three');
  engine.refuse(new ContinuousChatBusyError());
  engine.finishTurn();
  await settle();
  // "two" had already left the queue when it was refused; it is put back at the front, not at the
  // end behind "three".
  expect(waiting()).toEqual(['two', 'three']);
  await settle(750);
  expect([sent, waiting(), queue.view().stuck]).toEqual([['one', 'two'], ['three'], false]);
});

test('a message typed while another waits for a busy engine doesn’t overtake it', async () => {
  const { sent, submit, engine } = createPage();
  engine.refuse(new ContinuousChatBusyError());
  await submit('one');
  // No turn is running here, yet "two" must not go straight out, because "one" is only waiting for
  // its retry.
  await submit('two');
  expect(sent).toEqual([]);
  await settle(750);
  engine.finishTurn();
  await settle();
  expect(sent).toEqual(['one', 'two']);
});

test('what the running turn didn’t take isn’t overtaken by what it would take', async () => {
  const { sent, submit, engine, waiting } = createPage();
  await submit('one');
  const second = submit('two');
  const third = submit('three');
  await second;
  // From here on the turn would take a text. If it took "three" now, the engine would read it
  // before "two", which it has just declined.
  engine.redirect = 'redirected';
  await third;
  expect([sent, waiting()]).toEqual([['one'], ['two', 'three']]);
});

test('the answer to a question goes out at once, though others wait for the turn that asks', async () => {
  const { page, sent, submit, engine, waiting } = createPage();
  await submit('one');
  await submit('two');
  // Set before the turn ends, so that the pump in `finishTurn` still finds the page occupied and
  // "two" stays where it is.
  page.asked = true;
  engine.finishTurn();
  await submit('an answer');
  expect([sent, waiting()]).toEqual([['one', 'an answer'], ['two']]);
  page.asked = false;
  engine.finishTurn();
  await settle();
  expect(sent).toEqual(['one', 'an answer', 'two']);
});

test('an answer is kept until the agent has it', async () => {
  const { page, sent, submit, engine, onDisk } = createPage();
  page.asked = true;
  const { promise, resolve } = Promise.withResolvers<boolean>();
  engine.answered = promise;
  const submitted = submit('Tea');
  // Read without awaiting the submit: the text has to be on disk before the engine has said
  // anything.
  expect(onDisk()).toEqual(['Tea']);
  resolve(true);
  await submitted;
  expect([sent, onDisk()]).toEqual([[], []]);
});

test('an outage keeps messages until the user continues', async () => {
  const { page, sent, submit, engine, queue, waiting } = createPage();
  engine.refuse(MODEL_OUTAGE_NOT_SUBMITTED);
  await submit('hello');
  expect([waiting(), queue.view().pause]).toEqual([['hello'], 'model-outage']);
  page.outage = true;
  // Resuming lifts the pause, but the pump right after it sees the outage and sets the same pause
  // again.
  queue.resumeBlockedQueue();
  expect([sent, queue.view().pause]).toEqual([[], 'model-outage']);
  page.outage = false;
  // The end of the outage alone sends nothing, since the pause stays until the user resumes.
  queue.pump();
  await settle();
  expect(sent).toEqual([]);
  queue.resumeBlockedQueue();
  await settle();
  expect(sent).toEqual(['hello']);
});

test('a message whose session is gone waits at the head; removing it lets the queue go', async () => {
  const { submit, engine, queue, told, waiting } = createPage();
  engine.refuse(new QueuedSessionResumeNotSubmittedError('gone'));
  await submit('hello');
  expect([waiting(), queue.view().pause, told]).toEqual([['hello'], 'session-resume', ['gone']]);
  // The pause for a lost session is lifted here because no entry is left; with others still
  // waiting it would stay.
  queue.handleRemoveQueued(0);
  expect(queue.view()).toMatchObject({ entries: [], pause: undefined, stuck: false });
});

test('a failed message blocks the queue instead of being sent again and again', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { sent, submit, engine, queue, waiting } = createPage();
  await submit('one');
  await submit('two');
  engine.refuse(new Error('broken'));
  engine.finishTurn();
  // A minute is far longer than any busy delay. A single warning shows that an unexpected error is
  // not retried on a timer: the message goes back to the head as held.
  await settle(60_000);
  expect([sent, waiting(), queue.view().stuck]).toEqual([['one'], ['two'], true]);
  expect(warn).toHaveBeenCalledOnce();
  queue.resumeBlockedQueue();
  await settle();
  expect(sent).toEqual(['one', 'two']);
});

test('a failed message isn’t sent again because another one’s fate is unknown', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { sent, submit, engine, queue, waiting } = createPage();
  await submit('one');
  await submit('two');
  engine.refuse(new Error('broken'));
  engine.finishTurn();
  await settle();
  // The held "two" blocks the queue, but no turn is running, so a newly typed message still goes
  // out.
  await submit('three');
  engine.redirect = 'unknown';
  // The turn of "three" may or may not have taken this, so it is held as well. Ending that turn
  // must then release neither of the two.
  await submit('four');
  engine.finishTurn();
  await settle();
  expect([sent, waiting(), queue.view().stuck]).toEqual([['one', 'three'], ['two', 'four'], true]);
});

describe('a text for the running turn', () => {
  // The columns are the engine's reply, whether the turn still runs when the reply is dealt with,
  // what was sent and what waits. A declined text waits for a running turn but goes out by itself
  // after an ended one. With an unknown fate it is held even then, as sending it could deliver it
  // twice.
  test.each<[RedirectOutcome, boolean, string[], string[]]>([
    ['redirected', true, ['one'], []],
    ['unsupported', true, ['one'], ['more']],
    ['unsupported', false, ['one', 'more'], []],
    ['unknown', false, ['one'], ['more']],
  ])('%s, turn still running: %s', async (outcome, stillRunning, expectedSent, expectedWaiting) => {
    const { page, sent, submit, engine, waiting, queue, told } = createPage();
    await submit('one');
    engine.redirect = outcome;
    const submitted = submit('more');
    // Changed between the offer and its reply, as when a turn ends while the text is on its way to
    // it.
    page.loading = stillRunning;
    await submitted;
    expect([sent, waiting()]).toEqual([expectedSent, expectedWaiting]);
    expect(told).toHaveLength(outcome === 'unknown' ? 1 : 0);
    expect(queue.view().stuck).toBe(outcome === 'unknown');
  });

  test('is offered though a message with a file waits, but not before one that the turn refused', async () => {
    const { submit, engine, waiting } = createPage();
    await submit('one');
    await submit('see file', [{ id: '1', kind: 'text-file', name: 'a', mime: '', size: 1, text: 'a' }]);
    engine.redirect = 'redirected';
    await submit('stop that');
    expect(waiting()).toEqual(['see file']);
    engine.redirect = 'unsupported';
    await submit('refused');
    engine.redirect = 'redirected';
    // The turn would take this one, but "refused" was written earlier and still waits, so it has
    // to queue up behind it.
    await submit('after it');
    expect(waiting()).toEqual(['see file', 'refused', 'after it']);
  });

  test.each<[RedirectOutcome, string[]]>([
    ['redirected', ['later']],
    ['unsupported', ['in doubt', 'later']],
  ])('whose receipt is lost goes by the store: %s', async (fate, expected) => {
    const { submit, engine, waiting, queue } = createPage();
    await submit('one');
    const learnt = Promise.withResolvers<RedirectOutcome>();
    Object.assign(engine, { fate: learnt.promise, redirect: 'unknown' });
    // This submit resolves while the store's answer is still open, so the page can go on accepting
    // texts in the meantime.
    await submit('in doubt');
    engine.redirect = 'unsupported';
    await submit('later');
    // "redirected" means the turn had it, and it vanishes from the queue. "unsupported" means it
    // never arrived: it becomes an ordinary waiting message, ahead of "later" because its order
    // number is lower.
    learnt.resolve(fate);
    await settle();
    expect([waiting(), queue.view().stuck]).toEqual([expected, false]);
  });
});

test('a result from before the chat was cleared no longer touches the queue', async () => {
  const { submit, engine, queue, waiting } = createPage();
  engine.refuse(new ContinuousChatBusyError());
  const submitted = submit('hello');
  // Raises the generation while the attempt is under way. The busy error then finds a different
  // number from the one noted at the start and puts nothing back.
  queue.disown();
  await submitted;
  expect(waiting()).toEqual([]);
});

test('a voice task always hears what became of it', async () => {
  const { submit, submitVoice, queue, activity, engine } = createPage();
  const heard: string[] = [];
  const task = () => ({
    ...createTurn('user-voice-task'),
    onVoiceReceipt: (receipt: string) => void heard.push(receipt),
  });
  // Empties the list as it reads it, so each expectation sees only the receipts since the last
  // one.
  const said = () => heard.splice(0);

  submitVoice('sent', task());
  await settle();
  expect(said()).toEqual(['unconfirmed']);
  // The turn of "sent" is still running, so this task and the next wait in the queue and can be
  // dropped from there.
  submitVoice('removed', task());
  queue.handleRemoveQueued(0);
  expect(said()).toEqual(['not-submitted']);
  submitVoice('emptied', task());
  queue.empty();
  expect(said()).toEqual(['not-submitted']);

  submitVoice('busy', task());
  engine.refuse(new ContinuousChatBusyError());
  engine.finishTurn();
  await settle();
  // Nothing is heard yet: the refused task is back in the queue, and its fate is still open.
  expect(said()).toEqual([]);

  activity.closing = true;
  // The caller learns of this refusal from the returned text, so no receipt follows.
  expect(submitVoice('closing', task())).toBe('当前聊天暂时不能提交任务。');
  await submit('typed');
  expect(said()).toEqual([]);
});

test('in the middle of a turn a side question goes at once; with files it waits, as a command’s prompt does', async () => {
  const { sent, submit, waiting } = createPage();
  await submit('one');
  await submit('/btw why');
  await submit('/btw what', [{ id: 'f', kind: 'path-ref', name: 'a', mime: '', size: 1, path: '/a' }]);
  await submit('/skill');
  // Begins with a slash but is ordinary text, so it must wait exactly as typed.
  await submit('/etc/hosts is wrong');
  expect([sent, waiting()]).toEqual([
    ['one', 'aside why'],
    ['/btw what', 'its prompt', '/etc/hosts is wrong'],
  ]);
});

describe('a message is kept', () => {
  test('until its turn has ended, and those behind it until theirs', async () => {
    const { submit, engine, onDisk, queue } = createPage();
    await submit('one');
    await submit('two');
    await submit('three');
    expect(onDisk()).toEqual(['one', 'two', 'three']);
    // Index 1 counts the waiting entries only, "two" and "three", so this removes "three" and its
    // copy on disk.
    queue.handleRemoveQueued(1);
    engine.finishTurn();
    await settle();
    expect(onDisk()).toEqual(['two']);
    engine.finishTurn();
    expect(onDisk()).toEqual([]);
  });

  test('through a refusal, an outage and a failure, until the user goes on', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const { submit, engine, onDisk, queue, outbox } = createPage();
    // One for each stage: the first attempt, the retry after 750 ms, and the attempt after the
    // user resumes. `releaseSeen` follows each of them and must not drop the text.
    engine.refuse(new ContinuousChatBusyError(), MODEL_OUTAGE_NOT_SUBMITTED, new Error('broken'));
    await submit('hello');
    outbox.releaseSeen();
    await settle(750);
    outbox.releaseSeen();
    queue.resumeBlockedQueue();
    await settle();
    outbox.releaseSeen();
    expect([queue.view().stuck, onDisk()]).toEqual([true, ['hello']]);
    queue.resumeBlockedQueue();
    await settle();
    engine.finishTurn();
    expect(onDisk()).toEqual([]);
  });

  test('without a gap when it came back from an earlier start and is sent again', async () => {
    const { submit, outbox, onDisk } = createPage();
    const place = { after: 0, taken: 0, known: [] };
    const back = { id: 'old', runId: 'before', profile: 'default', sessionId: null, sentAt: 1, text: 'Back', place };
    await window.ostrelAPI.keepMessage(back);
    outbox.adopt([{ ...back, attachments: [] }]);
    outbox.releaseSeen();
    const submitted = submit('Back');
    // For a moment both copies exist: the new one is written before the old one is released, so at
    // no point is the text missing from the disk.
    expect(onDisk()).toEqual(['Back', 'Back']);
    await submitted;
    expect(onDisk()).toEqual(['Back']);
  });

  test('that was said into a running turn, until that has ended', async () => {
    const { submit, engine, onDisk } = createPage();
    await submit('one');
    engine.redirect = 'redirected';
    await submit('more');
    expect(onDisk()).toEqual(['one', 'more']);
    // Releases both: "more" was joined to the turn of "one" and is kept exactly as long as that
    // turn runs.
    engine.finishTurn();
    expect(onDisk()).toEqual([]);
  });

  test('as it was typed, while a command or the running turn takes it', async () => {
    const { submit, engine, onDisk } = createPage();
    await submit('one');
    await submit('/skill with words');
    engine.redirect = 'redirected';
    // The queue holds "its prompt" for this command, but the disk keeps the words the user typed,
    // since those are what they would get back.
    expect(onDisk()).toEqual(['one', '/skill with words']);
    await submit('/btw why');
    expect(onDisk()).toEqual(['one', '/skill with words']);
  });
});
