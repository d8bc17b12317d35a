/*
 * Plays a scripted engine against a chat page and checks what the tab shows, which requests left
 * and in what order. A test sends a message, plays the engine's events by hand through `start`,
 * `report`, `engine.words` and `complete`, and compares `chat.read()`, one string per row, with
 * the conversation it expects. The order of these events is often the very case under test, so a
 * moved line may test something else. What arrives through a promise or a timer is awaited with
 * `vi.waitFor` or brought about by advancing fake timers.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { ContinuousChatBusyError, QueuedSessionResumeNotSubmittedError } from '../failures/index.ts';
import { type ChatAttachment, dbItemsToChatMessages } from '../rows/index.ts';
import { RUNTIME_ID, refuse, type ScriptedEngine, STORED_ID, scriptEngine, sessionInfo } from './engine.fixture.ts';
import { openPage, type Page, stubMainProcess } from './page.fixture.ts';
import { createTranscript } from './transcript.ts';

/**
 * Held by the module because the helpers below read it when they are called, and so reach the
 * engine of the present test. Replacing an entry of `engine.methods` changes the reply to requests
 * made from then on.
 */
let engine: ScriptedEngine;
/**
 * Its mocks stand for the store, the start of the engine and the local records. Tests give them
 * new results, so it is made anew each time and no result leaks into the next test.
 */
let main: ReturnType<typeof stubMainProcess>;

beforeEach(() => {
  engine = scriptEngine();
  main = stubMainProcess();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

// Some tests put a changed `ostrelAPI` in the global scope. Without this, the next test would
// start with that stub in place.
afterEach(() => vi.unstubAllGlobals());

/**
 * Name and data both derive from the id, so two pictures can be told apart: `picture('a')` is
 * `a.png` with the data `YQ==`.
 */
const picture = (id: string): ChatAttachment => ({
  ...{ id, kind: 'image', name: `${id}.png`, mime: 'image/png', size: 1 },
  dataUrl: `data:image/png;base64,${btoa(id)}`,
});

/**
 * The id ties later events to this turn. It matters where a receipt names its turn, and where a
 * turn called `own` must be told from the one that answers a prompt.
 */
const start = (turn_id: string) => engine.say('message.start', { turn_id });
/**
 * The engine's word on whether it is at work at all, which is separate from the end of one turn:
 * after `complete` a queued prompt may still wait, and tests play `report(false)` to say that the
 * engine rests.
 */
const report = (running: boolean) => engine.say('session.info', { running });
/**
 * `text` is the whole answer, not the last piece, and takes the place of what was streamed: `Par`
 * becomes `Partial`. As `more` is spread last, `{ status: 'interrupted' }` overrides the default
 * `completed`.
 */
const complete = (turn_id: string, text: string, more: object = {}) =>
  engine.say('message.complete', { turn_id, text, status: 'completed', ...more });

test('a first message opens a conversation, streams its answer and ends', async () => {
  const chat = openPage();
  expect(await chat.send('Hi')).toBe(true);
  // The whole list is compared, so an extra request or another order fails here. The conversation
  // has to exist before its model is set, and the prompt goes last, when all else is settled.
  expect(engine.asked()).toEqual([
    'session.create',
    'session.route',
    'session.vision',
    'runtime.capabilities',
    'prompt.submit',
  ]);
  // The proof goes with the prompt that opens the conversation. The test of a second message
  // checks that it is missing there.
  expect(engine.sent('prompt.submit')[0]).toMatchObject({ text: 'Hi', queued: true, desktop_submit_proof: 'proof' });
  expect(chat.options()).toMatchObject({ ostrelSessionId: STORED_ID, sessionRoutePinned: true });

  report(true);
  start('t1');
  engine.words('Hel', 'lo');
  // In these strings `…` ends a row that is still being written, `■` one that was stopped, and `✗`
  // comes before the reason of a failure. An empty answer leaves two spaces, as in `agent  ■`.
  expect(chat.read()).toEqual(['user Hi', 'agent Hello …']);
  expect(chat.page.loading).toBe(true);
  complete('t1', 'Hello', { usage: { input: 100, output: 20 } });
  expect(chat.read()).toEqual(['user Hi', 'agent Hello']);
  // The total is the sum of both directions: 100 tokens in and 20 out give 120.
  expect(chat.page).toMatchObject({ loading: false, usage: { totalTokens: 120 } });
});

// The flag needs two things at once: no model chosen on the page, and an answer that used tokens.
// Zero tokens in and out, or the chosen model `m1`, leave it undefined rather than false.
test.each([
  ['the engine’s own', '', { input: 100, output: 20 }, true],
  ['none: the engine’s word that there is none', '', { input: 0, output: 0 }, undefined],
  ['the chosen one', 'm1', { input: 100, output: 20 }, undefined],
])('whether the engine chooses a model by itself, after an answer of %s', async (_, model, usage, expected) => {
  const chat = openPage(model ? { model } : { provider: 'auto', model, baseUrl: '' });
  await chat.send('Hi');
  start('t1');
  complete('t1', 'Hello', { usage });
  expect(chat.page.usage?.choosesItself).toBe(expected);
});

// The last column tells whether the question's row gets `historyNoReply`. A turn that completed
// with nothing, or with thoughts alone, sets it. A step, earlier words, a stop or a failure each
// leave something else to show, so the mark would be wrong there.
test.each<[string, () => void, { status?: string; error?: string }, boolean]>([
  ['nothing at all', () => {}, {}, true],
  ['thoughts alone', () => engine.say('reasoning.delta', { text: 'Hm' }), {}, true],
  ['not: a step', () => engine.say('tool.start', { tool_id: 'c', name: 'terminal' }), {}, false],
  ['not: words from before', () => engine.words('Here it is.'), {}, false],
  ['not: another window’s stop', () => {}, { status: 'interrupted' }, false],
  ['not: a failure', () => {}, { status: 'error', error: 'No net' }, false],
])('a question says that no answer came when its turn leaves %s', async (_, happens, more, expected) => {
  const chat = openPage();
  await chat.send('Hi');
  start('t1');
  happens();
  // Taken before the turn ends, so that its final status can be read afterwards, whatever the ref
  // holds by then.
  const turn = chat.activeTurnRef.current;
  complete('t1', '', more);
  // Mirrors the default in `complete`: rows of the table without a status end as `completed`. The
  // engine's `error` is called `failed` on the turn.
  const { status = 'completed' } = more;
  expect(turn?.status).toBe(status === 'error' ? 'failed' : status);
  // The first row is the question. `in` asks whether the mark exists at all, so a mark set to
  // undefined would count as present.
  expect(chat.transcript.rows().map((row) => 'historyNoReply' in row)[0]).toBe(expected);
  expect(chat.page.loading).toBe(false);
});

test('a second message needs the check of its model and nothing else', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  complete('t1', 'First');
  // Emptying the list in place makes the later counts cover the second message alone. `mockClear`
  // below does the same for the route record and keeps what the mock returns.
  engine.requests.length = 0;
  main.setSessionRouteRecord.mockClear();
  await chat.send('Two');
  expect(engine.asked()).toEqual(['session.route', 'prompt.submit']);
  expect(engine.sent('prompt.submit')[0]).not.toHaveProperty('desktop_submit_proof');
  expect(main.setSessionRouteRecord).not.toHaveBeenCalled();
  // This mock was not cleared, so the one call covers both messages: the second travels on the
  // connection of the first.
  expect(main.startDashboard).toHaveBeenCalledTimes(1);
});

test('events that overtake the receipt of their prompt are shown after it', async () => {
  // The events are played inside the request, before its receipt is returned. At that moment the
  // page can't know yet whether the turn answers its prompt or is the engine's own.
  engine.methods['prompt.submit'] = () => {
    report(true);
    start('t1');
    engine.words('Quick');
    return { status: 'streaming' };
  };
  const chat = openPage();
  await chat.send('Hi');
  expect(chat.read()).toEqual(['user Hi', 'agent Quick …']);
  // Once the receipt is there, the turn counts as the answer to the prompt. Taken for the engine's
  // own, it would show the same words but set this flag.
  expect(chat.transport.view().engineTurn).toBe(false);
});

test('a prompt that waits behind the own turn leaves that turn whole, and runs after it', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  engine.words('Fir');
  // From here on a prompt is put behind the running turn. The words `st` below still belong to
  // `t1`, though the row of `Two` already stands under it.
  engine.methods['prompt.submit'] = () => ({ status: 'queued' });
  await chat.send('Two');
  engine.words('st');
  expect(chat.read()).toEqual(['user One', 'agent First …', 'user Two']);
  complete('t1', 'First.');
  // `t1` is over, but `Two` has no answer yet. If the end of a turn alone cleared `loading`, the
  // tab would look finished while a prompt still waits.
  expect(chat.page.loading).toBe(true);
  report(false);
  report(true);
  start('t2');
  engine.words('Second');
  complete('t2', 'Second.');
  report(false);
  expect(chat.read()).toEqual(['user One', 'agent First.', 'user Two', 'agent Second.']);
  expect(chat.page.loading).toBe(false);
});

test('a turn that the engine begins by itself is shown as its own, before the message typed meanwhile', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  complete('t1', 'First.');
  report(false);

  // The promise below puts its own resolver here, and that happens only when the prompt is asked
  // for. Called earlier, this would be the empty function and the receipt would be lost, which is
  // why the test first waits for the second `prompt.submit`.
  let receipt = (_: object) => {};
  engine.methods['prompt.submit'] = () => new Promise((resolve) => (receipt = resolve));
  report(true);
  start('own');
  expect(chat.transport.view().engineTurn).toBe(true);
  const sent = chat.send('Two');
  engine.words('By the way');
  await vi.waitFor(() => expect(engine.asked('prompt.submit')).toHaveLength(2));
  complete('own', 'By the way.');
  receipt({ status: 'queued' });
  await sent;
  report(false);
  start('t2');
  complete('t2', 'Second.');
  // The engine's own turn began before `Two` was accepted and ended before its receipt came. Its
  // answer therefore stands above `user Two` and not as the reply to it.
  expect(chat.read()).toEqual(['user One', 'agent First.', 'agent By the way.', 'user Two', 'agent Second.']);
  expect(chat.transport.view().engineTurn).toBe(false);
});

test.each([
  ['before the receipt', 'streaming'],
  ['while the message waits', 'queued'],
])('a turn of the engine’s own that begins and ends %s stands above the message', async (_, status) => {
  const chat = openPage();
  // These receipts name their turn. With `t2` known as the turn of the second message, one called
  // `own` can't be mistaken for it, even if it runs from start to end in between.
  engine.methods['prompt.submit'] = () => ({ status: 'streaming', execution: { turn_id: 't1' } });
  await chat.send('One');
  start('t1');
  // With `streaming`, the first turn is over before the second message leaves, and the own turn
  // runs inside that request. With `queued`, `t1` is still at work then, and the own turn comes
  // after its end.
  if (status === 'streaming') complete('t1', 'First.');
  const runOwn = () => {
    report(true);
    start('own');
    engine.words('By ');
    complete('own', 'By the way.');
    report(false);
  };
  engine.methods['prompt.submit'] = () => {
    if (status === 'streaming') runOwn();
    return { status, execution: { turn_id: 't2' } };
  };
  await chat.send('Two');
  if (status === 'queued') {
    complete('t1', 'First.');
    report(false);
    runOwn();
  }
  // The engine has just said that it rests, yet the second message is still unanswered. That word
  // must not be read as the end of the waiting prompt.
  expect(chat.page.loading).toBe(true);
  report(true);
  start('t2');
  engine.words('Second');
  complete('t2', 'Second.');
  report(false);
  expect(chat.read()).toEqual(['user One', 'agent First.', 'agent By the way.', 'user Two', 'agent Second.']);
  expect(chat.page.loading).toBe(false);
});

test.each([
  ['an answer', {}, 'agent Second.'],
  ['a refusal', { status: 'error', error: 'no credit', text: '' }, 'agent  ✗ no credit'],
])('a receipt that names another turn than its own costs a moment: %s', async (_, more, shown) => {
  vi.useFakeTimers();
  // Registered as a hook and not written at the end, so that a failed expectation doesn't leave
  // fake timers to the following tests.
  onTestFinished(() => void vi.useRealTimers());
  const chat = openPage();
  // On the first pass the receipt and the turn both say `t1`. On the second the receipt says
  // `other` while the turn that runs is `t2`, so the page can't match them by name.
  for (const [index, text] of ['First', 'Second'].entries()) {
    engine.methods['prompt.submit'] = () => ({
      status: 'queued',
      execution: { turn_id: index === 0 ? 't1' : 'other' },
    });
    await chat.send(text);
    start(`t${index + 1}`);
    complete(`t${index + 1}`, `${text}.`, index === 0 ? {} : more);
    report(false);
  }
  // A refused answer isn't stored: in that case the store ends with the question `Second`, and the
  // reason can come from the engine's event alone.
  store('First', 'First.', 'Second', ...('error' in more ? [] : ['Second.']));
  // The mismatch has to be settled within six seconds of fake time, with the right text and the
  // tab at rest.
  await vi.advanceTimersByTimeAsync(6000);
  expect([chat.read(), chat.page.loading]).toEqual([['user First', 'agent First.', 'user Second', shown], false]);
});

test('stopping drops what still streams, parks the queue, and the next message goes out', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  engine.words('Par');
  const turn = chat.activeTurnRef.current;
  await chat.stop();
  // The stop has already closed the row, so these words are dropped. The final text of the same
  // turn is still taken: `Par` becomes `Partial` further down.
  engine.words('tial');
  expect(chat.read()).toEqual(['user One', 'agent Par ■']);
  expect(chat.transport.view().queueParked).toBe(true);

  // Not awaited yet, because the message waits for the stopped turn to end, and that end is played
  // on the next lines. Awaiting it here would leave the test waiting for an event it has not sent.
  const sent = chat.send('Two');
  complete('t1', 'Partial', { status: 'interrupted' });
  report(false);
  await sent;
  start('t2');
  complete('t2', 'Second.');
  expect(chat.read()).toEqual(['user One', 'agent Partial ■', 'user Two', 'agent Second.']);
  expect(turn?.status).toBe('interrupted');
  expect(chat.transport.view().queueParked).toBe(false);
});

test('a turn that does not heed its stop is left behind, and the next message is answered', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  // Faked only now, when the first turn already runs, so that just the patience with the stopped
  // turn is measured. The `finally` gives the real timers back, even after a failure.
  vi.useFakeTimers();
  try {
    await chat.stop();
    const sent = chat.send('Two');
    // Nine seconds after the stop the old session is still kept, and within eleven the message has
    // left. The patience ends somewhere between the two, so a change of that limit has to stay in
    // this span.
    await vi.advanceTimersByTimeAsync(9000);
    expect(engine.asked('session.close')).toEqual([]);
    await vi.advanceTimersByTimeAsync(2000);
    await sent;
  } finally {
    vi.useRealTimers();
  }
  // The session that did not stop is closed and resumed, which gives the prompt a place where the
  // old turn no longer runs. Model and vision are set again before the prompt goes.
  expect(engine.asked().slice(-5)).toEqual([
    'session.close',
    'session.resume',
    'session.route',
    'session.vision',
    'prompt.submit',
  ]);
  start('t2');
  complete('t2', 'Second.');
  expect(chat.read().slice(-2)).toEqual(['user Two', 'agent Second.']);
});

test('what a stopped turn said stands once, above the messages that waited behind it', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  engine.words('Par');
  engine.methods['prompt.submit'] = () => ({ status: 'queued' });
  await chat.send('/two');
  await chat.stop();
  complete('t1', 'Partial', { status: 'interrupted' });
  report(false);
  // The stop ends the queued message too, which is why `/two` gets an empty stopped row of its
  // own. The late text of `t1` goes back to its row above and is not repeated below.
  expect(chat.read()).toEqual(['user One', 'agent Partial ■', 'user /two', 'agent  ■']);
});

test('a stop while a message is prepared keeps it from leaving', async () => {
  const chat = openPage();
  // The stop comes from inside the preparation: the session exists, the prompt has not left. The
  // page must look for a stop again after this request, or the message would go out all the same.
  engine.methods['session.route'] = async () => {
    await chat.stop();
    return sessionInfo();
  };
  // `send` resolves to true although nothing was submitted: the message keeps its row and is not
  // handed back.
  expect(await chat.send('Hi')).toBe(true);
  expect(engine.asked('prompt.submit')).toEqual([]);
  expect(chat.read()).toEqual(['user Hi', 'agent  ■']);
  expect(chat.page.loading).toBe(false);
});

/**
 * A picture that was attached stays with the engine's session until a prompt uses it. Closing and
 * resuming the session is how the page gets rid of one whose message never left.
 */
const ANEW = ['session.close', 'session.resume'];
// The number is how many of the two pictures reach the engine. A stop comes during the first, so
// the second isn't sent; a refusal comes after both. The last column holds the steps before the
// next prompt: none if the same message goes again, a new session if another one does.
test.each([
  ['a stop', (chat: Page) => chat.stop(), 1, 'Other', ANEW],
  ['a refusal, when it goes again', () => {}, 2, 'Look', []],
  ['a refusal, when another one goes', () => {}, 2, 'Other', ANEW],
])('a picture goes out with its own message, and once: after %s', async (_, happens, attached, next, steps) => {
  const chat = openPage();
  const attachments = [picture('a'), picture('b')];
  engine.methods['image.attach_bytes'] = async () => {
    await happens(chat);
    return { attached: true };
  };
  engine.methods['prompt.submit'] = () => refuse(4009, 'session busy');
  // The refusal may reach the caller as a rejection. The test is about the pictures that stay
  // behind, so either outcome will do here.
  await chat.send('Look', { attachments }).catch(() => {});
  expect(engine.asked('image.attach_bytes')).toHaveLength(attached);

  engine.methods['prompt.submit'] = () => ({ status: 'streaming' });
  engine.requests.length = 0;
  await chat.send(next, next === 'Look' ? { attachments } : {});
  // Requests for pictures are not filtered out. With `Look` sent again, the list is the prompt
  // alone, which proves that the pictures already at the engine aren't attached a second time.
  expect(engine.asked().filter((it) => !/route|vision/.test(it))).toEqual([...steps, 'prompt.submit']);
  start('t1');
  complete('t1', 'Seen.');
  await chat.send('More');
  // `ANEW` has two steps and gives 1, an empty list gives 0. A further message adds no resume, so
  // the session is made anew once and not before each prompt.
  expect(engine.asked('session.resume')).toHaveLength(steps.length / 2);
});

test('a picture that was held back doesn’t go out with a message of a later page, or after a lost line', async () => {
  const chat = openPage();
  engine.methods['image.attach_bytes'] = async () => {
    await chat.stop();
    return { attached: true };
  };
  await chat.send('Look', { attachments: [picture('a')] });
  chat.transport.close();
  const later = openPage({ ostrelSessionId: STORED_ID });
  engine.requests.length = 0;
  await later.send('Other');
  // The first resume takes up the stored conversation for the new page. The engine may still hold
  // the picture in it, so the session is closed and resumed once more before the prompt leaves.
  expect(engine.asked().filter((it) => /session.(res|clo)|submit/.test(it))).toEqual([
    'session.resume',
    'session.close',
    'session.resume',
    'prompt.submit',
  ]);
  start('t1');
  complete('t1', 'Yes.');
  await later.send('More');
  expect(engine.asked('session.close')).toHaveLength(1);
});

test('a picture that was held back doesn’t go out with another message, though the engine is at work by itself', async () => {
  const chat = openPage({ contextFolder: '/w', isContextFolderGone: async () => false });
  const info = sessionInfo({ cwd: '/w' });
  engine.methods['session.create'] = () => ({ session_id: RUNTIME_ID, stored_session_id: STORED_ID, info });
  engine.methods['image.attach_bytes'] = async () => {
    await chat.stop();
    return { attached: true };
  };
  await chat.send('Look', { attachments: [picture('a')] });
  // The folder is asked about while a message is prepared, which makes this the place to let the
  // engine begin a turn in the middle of a send. A check made only at the start of the send would
  // miss it.
  chat.render({
    async isContextFolderGone() {
      start('own');
      return false;
    },
  });
  // Two rules meet here: the picture demands a new session, and a session at work must not be
  // left. Neither can give way, so the message goes back to its caller and no prompt leaves.
  await expect(chat.send('Other')).rejects.toThrow(ContinuousChatBusyError);
  expect(engine.asked('prompt.submit')).toEqual([]);
});

test('a prompt stopped before its receipt stays stopped, whether the engine began it or queued it', async () => {
  const chat = openPage();
  let receipt = (_: object) => {};
  engine.methods['prompt.submit'] = () => new Promise((resolve) => (receipt = resolve));
  // The order inside is the case under test: the request is out, the stop comes, then the receipt.
  // The count taken first lets the helper wait for its own request, also when it is used a second
  // time.
  async function sendAndStop(text: string, status: string) {
    const before = engine.asked('prompt.submit').length;
    const sent = chat.send(text);
    await vi.waitFor(() => expect(engine.asked('prompt.submit')).toHaveLength(before + 1));
    await chat.stop();
    receipt({ status });
    await sent;
  }
  await sendAndStop('One', 'streaming');
  start('t1');
  engine.words('Fir');
  // The row reads `agent  ■` at the end: the words `Fir` came after the stop and were dropped, and
  // the final text is empty.
  complete('t1', '', { status: 'interrupted' });
  report(false);

  start('own');
  engine.words('By ');
  await sendAndStop('Two', 'queued');
  complete('own', 'By ', { status: 'interrupted' });
  report(false);
  expect(chat.page.loading).toBe(false);
  // `Two` was stopped while it was queued, so this turn can't be its answer. It has to count as
  // the engine's own and get a new row.
  start('later');
  engine.words('Later');
  expect(chat.transport.view().engineTurn).toBe(true);
  expect(chat.read()).toEqual(['user One', 'agent  ■', 'agent By ■', 'user Two', 'agent  ■', 'agent Later …']);
});

/**
 * Tells the user that the connection broke and that it is being checked whether the message
 * arrived and what came of it. It stands on answers whose outcome is open, and goes when the store
 * supplies the answer.
 */
const LOST = '连接已中断。Quorvel 正在确认消息是否送达以及任务结果。';
/**
 * Turns take their roles from the position: even ones are the user's, odd ones the assistant's.
 * `items('Hi', 'Hello')` gives a user row with id 0 and an assistant row with id 1, so a list of
 * odd length ends with an unanswered question.
 */
const items = (...texts: string[]) =>
  texts.map((content, id) => ({ kind: id % 2 ? 'assistant' : 'user', id, content })) as never;
/**
 * Sets what later readings return until the next call, and `store()` empties it. Tests above use
 * it as well, which works because they run after the whole module has been evaluated.
 */
const store = (...texts: string[]) => main.getSessionMessages.mockResolvedValue(items(...texts));

test('a store without news redraws nothing, however often it is read', async () => {
  const chat = openPage({ ostrelSessionId: STORED_ID });
  chat.transcript.update(() => dbItemsToChatMessages(items('Hi', 'Hello')));
  store('Hi', 'Hello');
  await chat.transport.catchUp(true);
  const rows = chat.transcript.rows();
  await chat.transport.catchUp(true);
  // Compares the list itself, not its contents. The transcript redraws when a change returns
  // another list, so an equal copy would already cost a redraw at each reading.
  expect(chat.transcript.rows()).toBe(rows);
  store('Hi', 'Hello', 'More', 'Yes');
  await chat.transport.catchUp(true);
  expect(chat.read()).toEqual(['user Hi', 'agent Hello', 'user More', 'agent Yes']);
  main.getSessionMessages.mockRejectedValue(new Error('no line'));
  await chat.transport.catchUp(true);
  // A reading that fails says nothing about the conversation. The four rows stay, instead of being
  // replaced by an empty store.
  expect(chat.read()).toHaveLength(4);
});

test('a prompt whose receipt is lost is not sent again: its answer comes from the store', async () => {
  const chat = openPage();
  // The answer is stored before the line drops, so the engine did take the prompt though its
  // receipt is lost. Sending the text again would have it carried out twice, which for an invoice
  // is more than a cosmetic matter.
  engine.methods['prompt.submit'] = () => {
    store('Send the invoice', 'Sent.');
    engine.drop();
    return {};
  };
  await chat.send('Send the invoice');
  await vi.waitFor(() => expect(chat.page.loading).toBe(false));
  expect(chat.read()).toEqual(['user Send the invoice', 'agent Sent.']);
  expect(engine.asked('prompt.submit')).toHaveLength(1);
  expect(main.recordSessionLocalError).not.toHaveBeenCalled();
  expect(chat.transport.view().queueParked).toBe(false);
});

test('an error whose outcome was unknown goes once the store holds an answer', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  engine.words('Half');
  // The session can't be taken up again, so the engine will tell nothing more of this turn. The
  // store remains as the one source of its outcome.
  engine.methods['session.resume'] = () => refuse(5000, 'out of order');
  engine.drop();
  await vi.waitFor(() => expect(chat.read()).toEqual(['user One', `agent Half ✗ ${LOST}`]));
  store('One', 'Half and whole');
  await chat.transport.catchUp();
  await vi.waitFor(() => expect(chat.read()).toEqual(['user One', 'agent Half and whole']));
});

test('an engine that dies under a question takes it along, and the next answer stands under the next message', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  engine.say('clarify.request', { request_id: 'q1', question: 'Where?' });
  engine.methods['prompt.submit'] = () => ({ status: 'queued' });
  await chat.send('Two');
  engine.drop();
  await vi.waitFor(() => expect(chat.transport.view().question).toBeNull());
  engine.methods['prompt.submit'] = () => ({ status: 'streaming' });
  await chat.send('Three');
  start('t3');
  complete('t3', 'Third.');
  // Both open messages get this end: `One`, whose turn had begun, and `Two`, which was still
  // queued in the dead engine. If either stayed open, the answer to `Three` could land under it.
  const lost = `agent  ✗ ${LOST}`;
  expect(chat.read()).toEqual([
    'user One',
    'question Where? → closed',
    lost,
    'user Two',
    lost,
    'user Three',
    'agent Third.',
  ]);
});

test('a message that is sent while the store is asked about a dead engine’s turn gets its own answer', async () => {
  const chat = openPage();
  await chat.send('One');
  // Keeps the first reading of the store open for as long as the test wants. `Two` is sent and
  // answered in the meantime, and the lost turn of `One` must not take that answer.
  const reading = Promise.withResolvers<never[]>();
  main.getSessionMessages.mockReturnValueOnce(reading.promise);
  engine.drop();
  await vi.waitFor(() => expect(main.getSessionMessages).toHaveBeenCalled());
  await chat.send('Two');
  engine.say('session.info', { running: true });
  start('t2');
  complete('t2', 'Second.');
  reading.resolve([]);
  expect(chat.read()).toEqual(['user One', `agent  ✗ ${LOST}`, 'user Two', 'agent Second.']);
  expect(chat.page.loading).toBe(false);
});

test('what the engine still says of earlier work stands above the messages that never reached it', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  engine.words('Ha');
  engine.methods['prompt.submit'] = () => refuse(5000, 'engine trouble');
  await chat.send('Two');
  engine.words('lf');
  // These rows were refused, so no later event can be meant for them. The remaining `lf` has to
  // pass over them to the row of `One`, though that is no longer the last.
  const two = ['user Two', 'agent  ✗ engine trouble'];
  expect(chat.read()).toEqual(['user One', 'agent Half …', ...two]);

  engine.methods['session.resume'] = () => refuse(5000, 'out of order');
  engine.drop();
  await vi.waitFor(() => expect(chat.read()).toEqual(['user One', `agent Half ✗ ${LOST}`, ...two]));
  await chat.send('Three');
  const three = ['user Three', 'agent  ✗ 未能恢复当前会话连接，这条消息没有发出。请重试。'];
  // The engine comes back under another runtime id and says that it is still at work, so the turn
  // given up as lost is followed again. `three` above was refused while the resume failed; its
  // text says that the message was not sent.
  engine.methods['session.resume'] = () => ({ session_id: 'a1b2c3d4', running: true, info: sessionInfo() });
  // Makes the page connect and resume without sending a prompt. A message would do so too, but
  // would add rows of its own.
  await chat.transport.getCommandCatalog();
  complete('t1', 'Half, and whole.');
  store('One', 'Half, and whole.');
  report(false);
  await vi.waitFor(() => expect(chat.read()).toEqual(['user One', 'agent Half, and whole.', ...two, ...three]));
});

test('a turn of which the store holds no answer after a lost connection fails; the next message goes on', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  engine.words('Half');
  // The store knows the question and no answer. That settles the turn as failed, whereas a store
  // that already held the answer would have replaced the half text.
  store('One');
  engine.drop();
  await vi.waitFor(() => expect(chat.read()).toEqual(['user One', `agent Half ✗ ${LOST}`]));
  expect(chat.page.loading).toBe(false);
  expect(chat.transport.view().queueParked).toBe(false); // What waits goes on by itself.
  expect(main.recordSessionLocalError).toHaveBeenCalledOnce();

  await chat.send('Two');
  // The resume asks the engine to leave out the messages, as the page has its rows already. It
  // names the stored id, which outlives the runtime session.
  expect(engine.sent('session.resume')).toEqual([
    expect.objectContaining({ session_id: STORED_ID, omit_messages: true }),
  ]);
  start('t2');
  complete('t2', 'Second.');
  expect(chat.read().slice(2)).toEqual(['user Two', 'agent Second.']);
});

test('the store is not merged into what the engine streams, but once it is silent', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  engine.words('Ha');
  store('One', 'Ha');
  engine.methods['session.resume'] = () => ({ session_id: 'a1b2c3d4', running: true, info: sessionInfo() });
  engine.drop();
  await vi.waitFor(() => expect(chat.transport.view().engineRunning).toBe(true));
  await chat.transport.catchUp(); // The user comes back to the tab.
  engine.words('lf');
  expect(chat.read()).toEqual(['user One', 'agent Half …']);
  complete('t1', 'Half.');

  // The reading asked for when the engine rests is held back until its next turn has begun. What
  // it returns then holds a piece, `By `, of an answer that is being streamed, and merging it
  // would show that piece twice.
  const reading = Promise.withResolvers<never>();
  main.getSessionMessages.mockReturnValueOnce(reading.promise);
  report(false);
  start('own');
  engine.words('By ');
  reading.resolve(items('One', 'Half, and whole.', 'Go on', 'By '));
  // Gives whatever waits for the reading a turn to run. Without this pause, the check below would
  // pass before a wrong merge could happen.
  await new Promise((resolve) => setTimeout(resolve));
  engine.words('the way');
  expect(chat.read()).toEqual(['user One', 'agent Half.', 'agent By the way …']);

  complete('own', 'By the way.');
  store('One', 'Half, and whole.');
  report(false);
  // With the engine at rest again, the stored text replaces the shown one, which proves that the
  // merge was put off and not dropped.
  await vi.waitFor(() => expect(chat.read()[1]).toBe('agent Half, and whole.'));
});

test('a connection that is lost twice under one answer says so once, and looks until the answer is there', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const chat = openPage({ connectionMode: 'remote' });
  vi.stubGlobal('ostrelAPI', { ...main, dashboardStatus: async () => ({ running: true }) });
  await chat.send('One');
  start('t1');
  // Run twice in this test. The refused resume turns the break into an open outcome, and the exact
  // list of rows checks that the second loss adds no second notice.
  const lose = async () => {
    engine.methods['session.resume'] = () => refuse(5000, 'out of order');
    engine.drop();
    await vi.waitFor(() => expect(chat.page.loading).toBe(false));
    chat.transport.endLooking(); // The page has nothing to look for.
    expect(chat.read()).toEqual(['user One', `agent  ✗ ${LOST}`]);
  };
  // The engine is back and still at work on the same turn, so the tab loads again. The notice may
  // stay on the row until a real answer takes its place.
  const comeBack = async () => {
    engine.methods['session.resume'] = () => ({ session_id: 'a1b2c3d4', running: true, info: sessionInfo() });
    await chat.transport.getCommandCatalog();
    expect(chat.page.loading).toBe(true);
  };
  await lose();
  await comeBack();
  await lose();
  await comeBack();
  // Ten minutes of fake time without an event or a stored answer. The page has to keep waiting and
  // must not call the turn finished or failed in another way.
  await vi.advanceTimersByTimeAsync(600_000);
  expect(chat.read()).toEqual(['user One', `agent  ✗ ${LOST}`]);
  complete('t1', 'First.');
  store('One', 'First.');
  report(false);
  await vi.waitFor(() => expect(chat.read()).toEqual(['user One', 'agent First.']));
});

test('a connection lost under a turn of the engine’s own is made anew at once', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  complete('t1', 'First.');
  report(false);
  start('own');
  engine.words('By ');
  // The engine goes on speaking before the resume has its receipt. These words must be added to
  // the row begun on the old line, so that `By ` and `the way` form one answer.
  engine.methods['session.resume'] = () => {
    engine.words('the way');
    return { session_id: 'a1b2c3d4', stored_session_id: STORED_ID, running: true, info: sessionInfo() };
  };
  engine.drop();
  await vi.waitFor(() => expect(chat.read()).toEqual(['user One', 'agent First.', 'agent By the way …']));
  complete('own', 'By the way.');
  expect(chat.read()).toEqual(['user One', 'agent First.', 'agent By the way.']);
  expect(chat.page.loading).toBe(false);
});

test.each([
  ['goes on', true, ['One', 'Fir'], 'agent First.'],
  ['has ended meanwhile', false, ['One', 'First.'], 'agent First.'],
  ['ended without an answer', false, ['One'], `agent  ✗ ${LOST}`],
])('a turn under which an earlier page died %s', async (_, running, stored, end) => {
  const chat = openPage({ ostrelSessionId: STORED_ID });
  // The rows come from the store, so the question at first looks like one without an answer.
  // `takeUp` has to clear that mark at once, while it finds out whether the engine still works on
  // it.
  chat.transcript.update(() => dbItemsToChatMessages(items('One'), { restored: true }));
  store(...stored);
  engine.methods['session.resume'] = () => ({ session_id: 'a1b2c3d4', running, info: sessionInfo({ running }) });
  // Not awaited, because the tab must show that it is loading before the engine has replied.
  const followed = chat.transport.takeUp();
  expect(chat.page.loading).toBe(true);
  expect(chat.transcript.rows()[0]).not.toHaveProperty('historyNoReply');
  await followed;
  if (running) {
    engine.words('st.');
    // The new page never saw `Fir` streamed, so it shows just what arrives from now on. The final
    // text then brings the whole answer.
    expect(chat.read()).toEqual(['user One', 'agent st. …']);
    complete('t1', 'First.');
    store('One', 'First.');
    report(false);
  }
  await vi.waitFor(() => expect([chat.page.loading, ...chat.read()]).toEqual([false, 'user One', end]));
  // The turn is followed by resuming alone. A `prompt.submit` in this list would mean that the
  // question had been asked a second time.
  expect(engine.asked()).toEqual(['session.resume']);
  await chat.send('Two');
  expect(engine.asked('session.create')).toEqual([]);
});

test.each([true, false])(
  'a turn left behind with its engine is taken up when that is back, still running: %s',
  async (running) => {
    let away = false;
    const chat = openPage({ isOfOtherEngine: () => away });
    await chat.send('One');
    start('t1');
    engine.words('Fir');
    away = true;
    // The other engine has a conversation that isn't this one. Reading its store must neither add
    // these rows nor settle the turn that was left behind.
    main.getSessionMessages.mockResolvedValue(items('Another', 'Stranger.'));
    chat.render({ connectionMode: 'remote' });
    await chat.transport.catchUp();
    expect(chat.read()).toEqual(['user One', `agent Fir ✗ ${LOST}`]);

    away = false;
    // If the turn ended while the page was away, its answer is already in the store. Otherwise the
    // store has the question alone, and the page must follow the engine until the turn completes.
    store('One', ...(running ? [] : ['First.']));
    engine.methods['session.resume'] = () => ({ session_id: 'a1b2c3d4', running, info: sessionInfo({ running }) });
    chat.render({ connectionMode: 'local' });
    if (running) {
      await vi.waitFor(() => expect(chat.page.loading).toBe(true));
      complete('t1', 'First.');
      store('One', 'First.');
      report(false);
    }
    await vi.waitFor(() => expect([chat.page.loading, ...chat.read()]).toEqual([false, 'user One', 'agent First.']));
  },
);

test('an engine that drops the connection again and again is not called for ever', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  complete('t1', 'First.');
  start('own');
  engine.methods['session.resume'] = () => ({ session_id: 'a1b2c3d4', running: true, info: sessionInfo() });
  engine.drop();
  await vi.waitFor(() => expect(chat.transport.view().activityKnown).toBe(true));
  engine.drop();
  expect(chat.page.loading).toBe(false);
  // One start for the first connection, one after the first loss. The second loss comes before the
  // turn has made progress and is not followed by a third, or a failing engine would keep the page
  // in a loop.
  expect(main.startDashboard).toHaveBeenCalledTimes(2);
});

test('a connection lost while a message is prepared returns it; after that its fate is open', async () => {
  const chat = openPage();
  // The line breaks before the prompt is sent, so it is certain that the engine doesn't have it.
  // The text can be returned to the user without the danger of it being carried out twice.
  engine.methods['session.route'] = () => {
    engine.drop();
    return sessionInfo();
  };
  await chat.send('One');
  expect(chat.read()).toEqual(['user One', 'agent  ✗ 聊天连接已断开，这条消息没有发出。']);
  expect(chat.options().onUnsubmittedMessage).toHaveBeenCalledWith('One', [], expect.anything());

  engine.methods['session.route'] = () => sessionInfo();
  // Here the line breaks with the prompt on its way. The engine may have it, so the text isn't
  // returned and the row says that the outcome is open.
  engine.methods['prompt.submit'] = () => {
    engine.drop();
    return {};
  };
  await chat.send('Two');
  // Rows 0 and 1 belong to `One`, row 2 is the question `Two`, so its answer is row 3.
  await vi.waitFor(() => expect(chat.read()[3]).toBe(`agent  ✗ ${LOST}`));
  expect(chat.options().onUnsubmittedMessage).toHaveBeenCalledOnce();
});

test('a runtime session that the engine lost is resumed, and the prompt reaches it once', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  complete('t1', 'First.');
  let lost = true;
  // The first call is refused because the session is unknown, the second is accepted. A refusal
  // proves that the prompt was not taken, which is what allows it to be sent again, unlike after a
  // lost receipt.
  engine.methods['prompt.submit'] = () => {
    if (lost) {
      lost = false;
      refuse(4001, 'session not found');
    }
    return { status: 'streaming' };
  };
  engine.requests.length = 0;
  await chat.send('Two');
  expect(engine.asked()).toEqual([
    'session.route',
    'prompt.submit',
    'session.resume',
    'session.route',
    'session.vision',
    'prompt.submit',
  ]);
  start('t2');
  complete('t2', 'Second.');
  expect(chat.read()).toEqual(['user One', 'agent First.', 'user Two', 'agent Second.']);
});

test.each([
  ['before it was read', ['db-q']],
  ['after it was read', ['db-q', 'db-a']],
])('a conversation opened while its last turn ends, %s, takes the next message', async (_, known) => {
  const items = [
    { kind: 'user', id: 1, content: 'One', timestamp: 1 },
    { kind: 'assistant', id: 2, content: 'First.', timestamp: 2 },
  ] as const;
  Object.assign(main, { getSessionMessagesSlice: async () => ({ items }) });
  const chat = openPage({ ostrelSessionId: STORED_ID });
  // Just the length of `known` counts: 1 gives the question alone, 2 the question and its answer.
  // In both cases the answer must end up there once.
  chat.transcript.update(() => dbItemsToChatMessages(items.slice(0, known.length)));
  // The end of the turn is told before the receipt, which still says `running: true`. The receipt
  // is older than the event, and believing it would leave the page waiting for a turn that is
  // over.
  engine.methods['session.resume'] = async () => {
    complete('t1', 'First.');
    report(false);
    return { session_id: RUNTIME_ID, stored_session_id: STORED_ID, running: true, info: sessionInfo() };
  };
  await chat.send('Two');
  start('t2');
  complete('t2', 'Second.');
  report(false);
  await vi.waitFor(() => expect(chat.read()).toEqual(['user One', 'agent First.', 'user Two', 'agent Second.']));
  expect(chat.page.loading).toBe(false);
});

test('a new chat whose session was left goes on after a lost connection', async () => {
  const chat = openPage({ fallbackOnUnavailable: true });
  engine.methods['image.attach_bytes'] = () => refuse(-32601, 'unknown method');
  // The engine can't take pictures, and this page allows another way out, so `send` resolves to
  // false and the page drops its session id. The message that follows has to begin without that
  // session.
  expect(await chat.send('Look', { attachments: [picture('a')] })).toBe(false);
  expect(chat.options().ostrelSessionId).toBeNull();
  engine.drop();
  await chat.send('Hi');
  start('t1');
  complete('t1', 'Hello');
  expect(chat.read().at(-1)).toBe('agent Hello');
});

test('a busy engine gives the message back to the queue without a trace', async () => {
  const chat = openPage();
  engine.methods['prompt.submit'] = () => refuse(4009, 'session busy');
  // A message from the queue is rejected and not shown as failed, because the queue still has it
  // and can send it later. A row or a record left here would make it appear twice.
  await expect(chat.send('Hi', { queued: true })).rejects.toThrow(ContinuousChatBusyError);
  expect(chat.read()).toEqual([]);
  expect(chat.page.loading).toBe(false);
  expect(main.recordSessionLocalError).not.toHaveBeenCalled();
});

test.each([
  ['to the composer', false],
  ['to the head of the queue', true],
])('a conversation that is gone returns the message %s, and the next try makes it anew', async (_, queued) => {
  // This draws at once and not with the next frame, so rows that were streamed or written are out
  // before the next line of the test.
  const transcript = createTranscript(dbItemsToChatMessages(items('Before', 'Yes')), (draw) => draw());
  const chat = openPage({ ostrelSessionId: 'old', transcript });
  engine.methods['session.resume'] = () => refuse(4007, 'no such session');
  if (queued) await expect(chat.send('Hi', { queued })).rejects.toThrow(QueuedSessionResumeNotSubmittedError);
  else {
    expect(await chat.send('Hi')).toBe(true);
    expect(chat.read().slice(2)).toEqual(['user Hi', 'agent  ✗ 未找到原会话，这条消息没有发出。请重试。']);
    expect(chat.options().onUnsubmittedMessage).toHaveBeenCalledWith('Hi', [], expect.anything());
  }
  expect(engine.asked('session.create')).toEqual([]);

  // The first try only reports the loss; the second creates the conversation again, since the user
  // now knows. It is given the two earlier messages, but not the refused `Hi`, which was no part
  // of the talk.
  await chat.send('Hi again', { queued });
  const before = [
    { role: 'user', content: 'Before' },
    { role: 'assistant', content: 'Yes' },
  ];
  expect(engine.sent('session.create')).toEqual([expect.objectContaining({ messages: before })]);
  expect(engine.sent('prompt.submit')).toEqual([expect.objectContaining({ text: 'Hi again' })]);
  expect(chat.options().ostrelSessionId).toBe(STORED_ID);
  const kept = expect.arrayContaining([{ kind: 'assistant', content: 'Yes' }]);
  expect(main.recordSessionContinuation).toHaveBeenCalledWith(STORED_ID, kept, undefined);
});

test('another engine never makes a conversation anew that it lacks; its refusal doesn’t outlast it', async () => {
  let away = false;
  const transcript = createTranscript(dbItemsToChatMessages(items('Before', 'Yes')), (draw) => draw());
  const chat = openPage({ ostrelSessionId: 'old', transcript, isOfOtherEngine: () => away });
  away = true;
  chat.render({ connectionMode: 'remote' });
  engine.methods['session.resume'] = () => refuse(4007, 'no such session');
  await chat.send('Hi');
  // Sent twice on purpose: with the engine the conversation belongs to, a second try creates it
  // anew. Another engine must not do so, as the conversation may be intact where it came from.
  await chat.send('Hi');
  expect(engine.asked('session.create')).toEqual([]);
  // While the other engine is connected, the reason is that the conversation belongs to the one
  // before. That stops being true once the page is back, so shown and recorded texts are both
  // changed to the neutral one.
  expect(chat.read().at(-1)).toContain('此会话属于之前连接的引擎');

  away = false;
  chat.render({ connectionMode: 'local' });
  const error = '未能恢复当前会话连接，这条消息没有发出。请重试。';
  expect(chat.read().slice(2)).toEqual(['user Hi', `agent  ✗ ${error}`, 'user Hi', `agent  ✗ ${error}`]);
  expect(main.recordSessionLocalError).toHaveBeenCalledWith('old', expect.objectContaining({ error }), undefined);
});

test('the page hears that an engine goes on with a stored conversation, with its prompt or after a lost line', async () => {
  const onSessionResumed = vi.fn();
  const fresh = openPage({ onSessionResumed });
  await fresh.send('Hi');
  // A conversation just created has not been resumed. Counting it would report earlier content
  // that doesn't exist.
  expect(onSessionResumed).toHaveBeenCalledTimes(0);
  const chat = openPage({ ostrelSessionId: 'old', onSessionResumed });
  await chat.send('Hi');
  expect(onSessionResumed).toHaveBeenCalledTimes(1);
  start('t1');
  engine.drop();
  await expect.poll(() => onSessionResumed.mock.calls.length).toBe(2);
});

test('a conversation that never got a prompt is made anew when the engine no longer has it', async () => {
  const chat = openPage();
  // Fails after `session.create` and before the prompt, which leaves a conversation that exists
  // but has no message. As nothing can be lost with it, the page may replace it at once and need
  // not fail the next message first.
  engine.methods['session.route'] = () => refuse(5000, 'out of order');
  await chat.send('One');
  engine.methods['session.route'] = () => sessionInfo();
  engine.drop();
  await chat.transport.getCommandCatalog(); // Resumed while it is alive, it still has no row in the store.
  engine.methods['session.resume'] = () => refuse(4007, 'no such session');
  engine.drop();
  await chat.send('Two');
  expect(engine.asked('session.create')).toHaveLength(2);
  expect(chat.read().at(-1)).toBe('user Two');
});

test('two connects fail, the third carries both messages that wait for it', async () => {
  vi.useFakeTimers();
  try {
    engine.refuseConnections(2);
    const chat = openPage();
    const sent = chat.send('Hi');
    const catalog = chat.transport.getCommandCatalog();
    // The pauses after the first and second failure add up to 1200 ms, and the third attempt
    // succeeds. Message and catalog share the attempts: three starts in all, not three for each.
    await vi.advanceTimersByTimeAsync(400 + 800);
    await Promise.all([sent, catalog]);
    expect(main.startDashboard).toHaveBeenCalledTimes(3);
    expect(engine.asked('prompt.submit')).toHaveLength(1);
  } finally {
    vi.useRealTimers();
  }
});

test('a local engine that does not start fails the turn and returns the text, to the queue what waited there', async () => {
  main.startDashboard.mockResolvedValue({ supported: true, running: false, startupFailed: true } as never);
  const onLocalBackendFailure = vi.fn();
  const chat = openPage({ onLocalBackendFailure, startupFailureMessage: 'No engine.' });
  await chat.send('Hi');
  expect(chat.read()).toEqual(['user Hi', 'agent  ✗ No engine.']);
  expect(onLocalBackendFailure).toHaveBeenCalledWith(expect.objectContaining({ actualStartupFailure: true }));
  expect(chat.options().onUnsubmittedMessage).toHaveBeenCalledWith('Hi', [], expect.anything());

  // Same failure, other path: a message from the queue is rejected with the text for the user and
  // gets no rows, so the two rows of `Hi` remain the only ones.
  await expect(chat.send('Waited', { queued: true })).rejects.toThrow(
    new QueuedSessionResumeNotSubmittedError('No engine.'),
  );
  expect(chat.read()).toHaveLength(2);

  // This error has its own text, which tells the user to sign in again. The general text about the
  // start would send them looking for a fault in the engine.
  main.startDashboard.mockRejectedValue(new Error('root-locked'));
  await chat.send('Again');
  expect(chat.read().at(-1)).toBe('agent  ✗ 当前空间的账号已退出登录，这条消息没有发出。请重新登录后再发送。');
});

test('an answer closes its card and stands there only; one that fails leaves it open', async () => {
  const chat = openPage();
  await chat.send('Plan');
  start('t1');
  engine.say('clarify.request', { request_id: 'q1', question: 'Where?', choices: ['Here'] });
  // A turn with an open question waits for the user, not for the engine. Once the answer is taken,
  // the tab loads again until the turn completes.
  expect(chat.page.loading).toBe(false);

  engine.methods['clarify.respond'] = () => refuse(5000, 'engine trouble');
  await expect(chat.transport.answerQuestion('q1', 'There')).rejects.toThrow('engine trouble');
  expect(chat.transport.view().question).toBe('q1');

  engine.methods['clarify.respond'] = () => ({ status: 'ok' });
  expect(await chat.transport.answerQuestion('q1', 'There')).toBe('taken');
  expect(chat.read()).toEqual(['user Plan', 'question Where? → There']);
  expect(chat.page.loading).toBe(true);
  complete('t1', 'Done.');
  expect(chat.page.loading).toBe(false);
  // The answer went through `clarify.respond` and not as a prompt. It stands on the card alone, so
  // no row `user There` follows.
  expect(engine.asked('prompt.submit')).toHaveLength(1);
});

test('a stop ends the question, too', async () => {
  const chat = openPage();
  await chat.send('Plan');
  start('t1');
  engine.say('clarify.request', { request_id: 'q1', question: 'Where?' });
  await chat.stop();
  complete('t1', '', { status: 'interrupted' });
  expect(chat.transport.view().question).toBeNull();
  expect(chat.read()).toEqual(['user Plan', 'question Where? → closed', 'agent  ■']);
});

test('an answer to a question that is over closes its card', async () => {
  const chat = openPage();
  await chat.send('Plan');
  start('t1');
  engine.say('clarify.request', { request_id: 'q1', question: 'Where?' });
  // The engine no longer waits for an answer, so asking again would be pointless. This refusal
  // gives `over` and closes the card, whereas `engine trouble` in the test of an open card rejects
  // and leaves it for another try.
  engine.methods['clarify.respond'] = () => refuse(4009, 'no pending answer request');
  expect(await chat.transport.answerQuestion('q1', 'There')).toBe('over');
  expect(chat.read()[1]).toBe('question Where? → closed');
});

test('a request waits until its answer has arrived', async () => {
  const chat = openPage();
  await chat.send('Clean up');
  start('t1');
  engine.say('approval.request', { command: 'rm -r build', description: 'Deletes files' });
  expect(chat.transport.view().approval?.steps[0]?.text).toBe('rm -r build');

  engine.methods['approval.respond'] = () => refuse(5000, 'engine trouble');
  // The typed command goes to the waiting request and not to the engine as a prompt. As the reply
  // fails, the request has to stay, or the engine would wait for a decision that nobody can give
  // any more.
  await chat.send('/approve');
  expect(chat.transport.view().approval).not.toBeNull();
  expect(chat.read().at(-1)).toBe('agent  ✗ engine trouble');

  engine.methods['approval.respond'] = () => ({});
  await chat.send('/deny');
  // Index 1, because the failed `/approve` was sent first. `all: false` limits the decision to
  // this one request.
  expect(engine.sent('approval.respond')[1]).toMatchObject({ choice: 'deny', all: false });
  expect(chat.transport.view().approval).toBeNull();
  expect(chat.page.loading).toBe(true);
});

test('only a decision answers a request: “constructor” is a message like any other', async () => {
  const chat = openPage();
  await chat.send('Clean up');
  start('t1');
  engine.say('approval.request', { command: 'rm -r build' });
  // A plain object inherits a property of this name. If the decisions were looked up in one
  // without asking for its own keys, this word would be found and would answer the request.
  await chat.send('constructor');
  expect(engine.asked('approval.respond')).toEqual([]);
  expect(engine.sent('prompt.submit')[1]).toMatchObject({ text: 'constructor' });
});

test('another model in the chat makes a new connection, which resumes the session', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  // The model changes while a turn runs. The turn is still answered on the old connection, and the
  // new one is made for the next message.
  chat.render({ model: 'm2' });
  engine.methods['session.route'] = () => sessionInfo({ route: { ...sessionInfo().route, model: 'm2' } });
  complete('t1', 'First.');
  expect(chat.read()).toEqual(['user One', 'agent First.']);
  await chat.send('Two');
  expect(main.startDashboard).toHaveBeenCalledTimes(2);
  expect(engine.asked('session.resume')).toHaveLength(1);
});

test('another profile ends what ran on the old one', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  // The old turn can't be followed from another profile, so it ends at once with a reason instead
  // of loading on.
  chat.render({ profile: 'work', ostrelSessionId: null });
  expect(chat.page.loading).toBe(false);
  expect(chat.read()[1]).toContain('✗');
});

test('after a change of account nothing of the old one is shown any more', async () => {
  const chat = openPage();
  let receipt = (_: object) => {};
  engine.methods['prompt.submit'] = () => new Promise((resolve) => (receipt = resolve));
  const sent = chat.send('Hi');
  await vi.waitFor(() => expect(engine.asked('prompt.submit')).toHaveLength(1));
  // The reset comes while the prompt waits for its receipt. When the receipt arrives, it must find
  // nothing to continue: no answer row, no active turn, no error.
  chat.transport.reset();
  receipt({ status: 'streaming' });
  expect(await sent).toBe(true);
  expect(chat.read()).toEqual(['user Hi']);
  expect(chat.page.loading).toBe(false);
  expect(chat.activeTurnRef.current).toBeNull();
});

test('a failed answer says why once, and the next message gets a fresh session', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  engine.words('So far');
  // The raw reason is turned into a sentence about the used-up balance at the model provider. The
  // row and the local record get the same sentence, so a reopened chat can say what the open one
  // said.
  complete('t1', '', { status: 'error', error: 'HTTP 402: insufficient_balance' });
  const error = '你在模型提供商处的余额已用尽，这条消息没有得到回复。请在那里充值，或换一个模型。';
  expect(chat.read()).toEqual(['user One', `agent So far ✗ ${error}`]);
  expect(main.recordSessionLocalError).toHaveBeenCalledWith(
    STORED_ID,
    expect.objectContaining({ userContent: 'One', error }),
    undefined,
  );
  // After a failed turn the session is closed and resumed before the next prompt. Should the
  // engine no longer know it, as further down, it is created anew and the message still gets
  // through.
  await chat.send('Two');
  expect(engine.asked('session.close')).toHaveLength(1);
  expect(engine.asked('session.resume')).toHaveLength(1);

  start('t2');
  complete('t2', '', { status: 'error', error: 'no net' });
  engine.methods['session.resume'] = () => refuse(4007, 'no such session'); // It stores no turn that failed.
  await chat.send('Three');
  expect(engine.asked('session.create')).toHaveLength(2);
  expect(chat.read().at(-1)).toBe('user Three');
});

test('an engine that says that it rests before it tells why its turn failed: the reason stands there all the same', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  engine.words('So far');
  report(false);
  expect(chat.page.loading).toBe(false);
  await chat.send('Two');
  // The reason for `t1` comes when `Two` has already been sent. The turn id leads it to the first
  // answer; given to the latest open row, it would fail the wrong message.
  complete('t1', '', { status: 'error', error: 'no net' });
  start('t2');
  complete('t2', 'Second.');
  expect(chat.read()).toEqual(['user One', 'agent So far ✗ no net', 'user Two', 'agent Second.']);
});

test('a session is not left for a fresh one while the engine is at work in it', async () => {
  const chat = openPage();
  await chat.send('One');
  start('t1');
  complete('t1', '', { status: 'error', error: 'engine trouble' });
  report(false);
  // The failed turn calls for a fresh session with the next message, but the engine now works in
  // the old one. `/status` is therefore queued there and no session is closed.
  start('own');
  engine.methods['prompt.submit'] = () => ({ status: 'queued' });
  await chat.send('/status');
  // The engine answers with another model than the page wants, so `/branch` can't use the session
  // as it is. With work still going on in it, the message is given back and the session left
  // alone.
  engine.methods['session.route'] = () => sessionInfo({ route: { ...sessionInfo().route, model: 'older' } });
  chat.render({ model: 'm3' });
  await expect(chat.send('/branch')).rejects.toThrow(ContinuousChatBusyError);
  expect(engine.asked('session.close')).toEqual([]);
});

test.each([
  ['is shown in its place', () => ({ status: 'streaming' }), ['user Hi', 'agent Hello.', 'user Two', 'agent Second.']],
  [
    'can still refuse',
    () => refuse(5000, 'engine trouble'),
    ['user Hi', 'agent  ✗ engine trouble', 'user Two', 'agent Second.'],
  ],
])('an answer whose receipt takes longer than half a minute %s', async (_, reply, rows) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const chat = openPage();
  const late = Promise.withResolvers<void>();
  engine.methods['prompt.submit'] = () => late.promise.then(reply);
  const sent = chat.send('Hi');
  // Just over the half minute after which `send` no longer waits for its receipt. The turn remains
  // open, without an error and still loading, because a late receipt can decide either way.
  await vi.advanceTimersByTimeAsync(35_000);
  await sent;
  expect([chat.read(), chat.page.loading]).toEqual([['user Hi'], true]);
  late.resolve();
  // No time passes, but the promises that have settled get to run, so the late receipt is handled
  // before the next line.
  await vi.advanceTimersByTimeAsync(0);
  if (rows[1] === 'agent Hello.') {
    start('t1');
    engine.words('Hel');
    complete('t1', 'Hello.');
    report(false);
  }
  expect(chat.page.loading).toBe(false);
  const isRefused = rows[1] !== 'agent Hello.';
  expect(chat.options().onUnsubmittedMessage).toHaveBeenCalledTimes(isRefused ? 1 : 0);

  engine.methods['prompt.submit'] = () => ({ status: 'streaming' });
  await chat.send('Two');
  start('t2');
  complete('t2', 'Second.');
  expect(chat.read()).toEqual(rows);
});

test.each([
  ['any receipt', { status: 'queued' }, 0],
  ['half a minute without a refusal', new Promise<object>(() => {}), 30_000],
])('a picture for a running turn counts as taken at %s', async (_, reply, after) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const chat = openPage();
  engine.methods['prompt.submit'] = () => reply;
  const onImageInterjectionAccepted = vi.fn();
  void chat.send('Look', { turn: { onImageInterjectionAccepted } });
  // Stops 1 ms before the limit: 29,999 ms without a reply is not enough, and the further second
  // passes it. For the queued reply the value is negative and becomes 0, and the receipt alone is
  // enough.
  await vi.advanceTimersByTimeAsync(Math.max(0, after - 1));
  expect(onImageInterjectionAccepted).toHaveBeenCalledTimes(after ? 0 : 1);
  await vi.advanceTimersByTimeAsync(1000);
  expect(onImageInterjectionAccepted).toHaveBeenCalledTimes(1);
  // The picture is meant for a turn that runs, so the prompt must not ask for an engine at rest.
  // With that condition it would be refused in the very case it is for.
  expect(engine.sent('prompt.submit')).toEqual([expect.not.objectContaining({ require_idle: true })]);
});

// A queued prompt can still be lost with an engine elsewhere, so `onBegun` has to wait for the
// turn itself. Calling it on any receipt would let the page forget a message that was never begun.
test.each([
  ['streaming', 1],
  ['queued', 0],
])('an engine elsewhere has a prompt for good once it has begun it, not while it is %s: %d', async (status, taken) => {
  const chat = openPage({ connectionMode: 'remote' });
  engine.methods['prompt.submit'] = () => ({ status });
  const onBegun = vi.fn();
  await chat.send('Hi', { turn: { onBegun } });
  expect(onBegun).toHaveBeenCalledTimes(taken);
});

// `old` is how long the present line takes to answer a check, `other` how long a question on
// another way takes. If the other way answers at once and the old line is silent, the line is dead
// and replaced at about four seconds. If both need six, the network is slow and the line is kept.
test.each([
  ['after this computer has slept: on a new line, as the old one is dead', 3_600_000, { old: 3e6, other: 0 }, 4100, 1],
  ['right after another answer: on a new line, as the old one is dead', 100, { old: 3e6, other: 0 }, 4100, 1],
  ['on the old line, which is only slow', 3_600_000, { old: 6000, other: 6000 }, 6100, 0],
])('the next message goes to an engine elsewhere %s', async (_, silence, takes, ms, resumed) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // The third argument of `setTimeout` is handed to `resolve`, so the promise yields `{ running:
  // true }` after the given time.
  const after = (time: number) => new Promise<object>((resolve) => setTimeout(resolve, time, { running: true }));
  const chat = openPage({ connectionMode: 'remote' });
  vi.stubGlobal('ostrelAPI', { ...window.ostrelAPI, dashboardStatus: () => after(takes.other) });
  await chat.send('Hi');
  start('t1');
  complete('t1', 'Hello.');
  report(false);
  await vi.advanceTimersByTimeAsync(silence);
  // Once resumed, the engine answers the check at once. Otherwise the new line would look just as
  // dead as the old one.
  engine.methods['runtime.capabilities'] = () => (engine.asked('session.resume').length > 0 ? {} : after(takes.old));
  void chat.send('Again');
  await vi.advanceTimersByTimeAsync(3900);
  // Still the one prompt of `Hi`: before the line has answered or been replaced, the new message
  // is held back, not risked on it.
  expect(engine.asked('prompt.submit')).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(ms - 3900);
  expect([engine.asked('session.resume').length, engine.asked('prompt.submit').length]).toEqual([resumed, 2]);
});

test('a message of somebody who has just woken the computer leaves once that has joined its network', async () => {
  const chat = openPage({ connectionMode: 'remote' });
  const onLine = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  onTestFinished(() => onLine.mockRestore());
  main.startDashboard.mockResolvedValueOnce({ running: false, errorCode: 'unreachable' } as never);
  const sent = chat.send('Hi');
  // A read of `onLine` shows that the failed connect has led the page to ask about the network. An
  // event sent earlier could come before anyone listens for it.
  await expect.poll(() => onLine.mock.calls.length).toBeGreaterThan(0);
  expect(engine.asked('prompt.submit')).toHaveLength(0);
  // The mocked property still says false, so it is the event itself that lets the message go.
  window.dispatchEvent(new Event('online'));
  await sent;
  expect(engine.asked('prompt.submit')).toHaveLength(1);
});

test('whoever asks for news hears when the store couldn’t be read', async () => {
  const chat = openPage({ connectionMode: 'remote' });
  await chat.send('Hi');
  start('t1');
  complete('t1', 'Hello.');
  const unread = () => Promise.reject(new Error('timeout'));
  const readable = window.ostrelAPI;
  // Both ways to read the store fail, so a page that falls back from one to the other gets nothing
  // either. The working object is kept above to be put back.
  vi.stubGlobal('ostrelAPI', { ...readable, getSessionMessagesSlice: unread, getSessionMessages: unread });
  expect(await chat.transport.catchUp(true)).toBe(false);
  vi.stubGlobal('ostrelAPI', readable);
  expect(await chat.transport.catchUp(true)).toBe(true);
});

test('a line that is dead without having been cut is given up, and the store tells what became of the prompt', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const chat = openPage();
  const never = new Promise<object>(() => {});
  // The prompt and the check of the line both stay without a reply. A late receipt alone would
  // only mean a slow engine; the silent check is what makes the line count as dead.
  engine.methods['prompt.submit'] = engine.methods['runtime.capabilities'] = () => never;
  void chat.send('Hi');
  await vi.advanceTimersByTimeAsync(35_000);
  store('Hi', 'Hello.');
  await vi.advanceTimersByTimeAsync(30_000);
  expect([chat.read(), chat.page.loading]).toEqual([['user Hi', 'agent Hello.'], false]);
});

test.each([true, false])('a word to a running turn stays without an answer: the line is dead, %s', async (isDead) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const chat = openPage();
  await chat.send('Hi');
  start('t1');
  const never = new Promise<object>(() => {});
  engine.methods['session.steer'] = () => never;
  // Separates two causes of the same silence. If the check is answered, the line is kept; if not,
  // the session is resumed once on a new one. The word itself is `unknown` in both cases, since it
  // may have arrived.
  if (isDead) engine.methods['runtime.capabilities'] = () => never;
  const said = chat.transport.redirect('And more');
  await vi.advanceTimersByTimeAsync(61_000);
  expect([await said, engine.asked('session.resume').length]).toEqual(['unknown', isDead ? 1 : 0]);
});

test.each([
  ['remote', 1],
  ['ssh', 0], // whose line tells by itself
] as const)('work that falls silent on a dead line is followed on a new one: %s', async (connectionMode, resumed) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const chat = openPage({ connectionMode });
  await chat.send('Hi');
  start('t1');
  await vi.advanceTimersByTimeAsync(20_000);
  // Up to here the line still answers a check, so twenty quiet seconds are no reason to leave it.
  // From now on the check fails as well, and within the next fifty the remote line is replaced.
  engine.methods['runtime.capabilities'] = () => new Promise<object>(() => {});
  await vi.advanceTimersByTimeAsync(50_000);
  expect(engine.asked('session.resume')).toHaveLength(resumed);
});

test('a stop that a line took along reaches an engine elsewhere once that is back, but never the next message', async () => {
  const chat = openPage({ connectionMode: 'remote' });
  let isBack = true;
  const dashboardStatus = async () => (isBack ? { running: true } : { errorCode: 'unreachable' });
  vi.stubGlobal('ostrelAPI', { ...window.ostrelAPI, dashboardStatus });
  engine.methods['session.resume'] = () => ({ session_id: RUNTIME_ID, info: sessionInfo({ running: true }) });
  // Drops the line at the first stop and puts a working reply in its own place, so that a repeated
  // stop succeeds. It has to be set again before each of the three cases.
  const losing = () => {
    engine.methods['session.interrupt'] = () => ({ status: 'interrupted' });
    engine.drop();
    return {};
  };
  await chat.send('Hi');
  start('t1');
  engine.methods['session.interrupt'] = losing;
  await chat.stop();
  // One stop was lost with the line, and the second reached the engine once it was back and still
  // running.
  expect(engine.asked('session.interrupt')).toHaveLength(2);
  complete('t1', '', { status: 'interrupted' });
  report(false);

  await chat.send('Theirs');
  start('t2');
  engine.methods['session.interrupt'] = losing;
  // The stored talk ends with a message from another machine, so the work now running may be the
  // answer to that. The lost stop isn't repeated, and the count rises by one, from 2 to 3.
  store('Hi', 'Hello', 'Theirs', 'Yes', 'Said on another machine');
  await chat.stop();
  expect(engine.asked('session.interrupt')).toHaveLength(3);
  store();
  complete('t2', '', { status: 'interrupted' });
  report(false);

  await chat.send('Again');
  start('t3');
  engine.methods['session.interrupt'] = losing;
  // The engine stays away long enough for the user to send something else. When it returns, `t4`
  // is running and the waiting stop would hit that, so the count rises just to 4.
  isBack = false;
  const stopped = chat.stop();
  engine.methods['session.resume'] = () => ({ session_id: RUNTIME_ID, info: sessionInfo() });
  await vi.waitFor(() => expect(chat.transport.view().activityKnown).toBe(false));
  await chat.send('Something else');
  start('t4');
  isBack = true;
  await stopped;
  expect(engine.asked('session.interrupt')).toHaveLength(4);
});

test('a late stop doesn’t take along a message that was sent while the store was read for it', async () => {
  const chat = openPage({ connectionMode: 'remote' });
  // Holds the store back in the moment between the engine's return and the repeated stop. `Next`
  // is sent in that gap, so the page has to look again after the reading before it stops anything.
  const stored = Promise.withResolvers<never[]>();
  const getSessionMessages = vi.fn(() => stored.promise);
  const dashboardStatus = async () => ({ running: true });
  vi.stubGlobal('ostrelAPI', { ...window.ostrelAPI, dashboardStatus, getSessionMessages });
  engine.methods['session.resume'] = () => ({ session_id: RUNTIME_ID, info: sessionInfo({ running: true }) });
  engine.methods['session.interrupt'] = () => {
    engine.drop();
    return {};
  };
  await chat.send('Hi');
  start('t1');
  const stopped = chat.stop();
  await vi.waitFor(() => expect(getSessionMessages).toHaveBeenCalled());
  await chat.send('Next');
  stored.resolve([]);
  await stopped;
  expect(engine.asked('session.interrupt')).toHaveLength(1);
});

test('a prompt that the engine gives up before it begins leaves the tab at rest, with the reason', async () => {
  const chat = openPage();
  await chat.send('One');
  report(true);
  // The turn has not begun, so no `complete` will follow. The error together with `report(false)`
  // has to end it, or the tab would load for ever.
  engine.say('error', { message: 'no such model' });
  report(false);
  expect(chat.page.loading).toBe(false);
  await chat.send('Two');
  start('t2');
  // The same event inside a running turn reports trouble that the turn survives. The answer still
  // comes, and its row shows no `✗`.
  engine.say('error', { message: 'a tool server is away' });
  complete('t2', 'Second.');
  report(false);
  expect(chat.read()).toEqual(['user One', 'agent  ✗ no such model', 'user Two', 'agent Second.']);
});
