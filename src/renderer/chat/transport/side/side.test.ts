/*
 * Drives whole chat pages against a scripted engine and a stubbed main process, to check side
 * questions, slash commands, precise stops, corrections and voice history. A test sets what the
 * engine's methods reply, acts through the page's transport, lets the engine say events, and
 * compares the visible rows or the requests sent. The engine and the stub are shared variables,
 * made anew before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SERVER_AT_WORK } from '../../../../shared/dashboard/status.ts';
import { BACKGROUND_SYNTHETIC_ID_BASE } from '../../../../shared/history/ids.ts';
import { activateTurn, asideRow, createTurn, dbItemsToChatMessages } from '../../rows/index.ts';
import { refuse, type ScriptedEngine, STORED_ID, scriptEngine, sessionInfo } from '../engine.fixture.ts';
import { openPage, stubMainProcess } from '../page.fixture.ts';
import { createTranscript } from '../transcript.ts';

let engine: ScriptedEngine;
/**
 * The default task state names neither parent nor question, so an answer can be stored only for a
 * task that the tab itself still holds.
 */
const main = () =>
  Object.assign(stubMainProcess(), {
    recordSessionBackgroundTask: vi.fn(async () => true),
    recordSessionBackgroundExchange: vi.fn(async () => true),
    getSessionBackgroundTaskState: vi.fn(async () => ({ owned: true, completed: false, parentDeleted: false })),
    deleteSession: vi.fn(async () => {}),
  });
let api: ReturnType<typeof main>;

beforeEach(() => {
  engine = scriptEngine();
  api = main();
  engine.methods['prompt.background'] = () => ({ task_id: 'b1' });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

afterEach(() => vi.unstubAllGlobals());

/**
 * Leaves turn t1 running with half an answer, 'Hel', so that a side question or a stop meets work
 * in progress.
 */
async function answering() {
  const chat = openPage();
  await chat.send('Hi');
  engine.say('message.start', { turn_id: 't1' });
  engine.words('Hel');
  return chat;
}

const rests = (chat: ReturnType<typeof openPage>) =>
  vi.waitFor(() => expect(chat.transport.view().backgroundPending).toBe(false));

test('a side answer that overtakes its receipt is stored and shown once, below the answer that streams on', async () => {
  const chat = await answering();
  // Both events are said before the reply that names b1. complete() therefore has to wait for the
  // dispatch, and of the two only the first passes the settled set.
  engine.methods['prompt.background'] = () => {
    engine.say('background.complete', { task_id: 'b1', text: 'Aside' });
    engine.say('background.complete', { task_id: 'b1', text: 'Aside' });
    return { task_id: 'b1' };
  };
  await chat.transport.runBackground('Why?');
  await rests(chat);
  engine.words('lo');
  engine.say('message.complete', { turn_id: 't1', text: 'Hello' });
  expect(chat.read()).toEqual(['user Hi', 'agent Hello', 'agent [bg b1] Aside']);
  expect(api.recordSessionBackgroundExchange).toHaveBeenCalledOnce();
});

test('of two side questions each has its answer below it, whichever comes first', async () => {
  const chat = openPage();
  for (const [task_id, question] of [
    ['b1', 'Slow?'],
    ['b2', 'Quick?'],
  ] as const) {
    engine.methods['prompt.background'] = () => ({ task_id });
    // The question rows are put in by hand. Their wording matters: they have no sideTask, so
    // show() finds them by content, as '💭 Slow?'.
    chat.transcript.update((rows) => [
      ...rows,
      asideRow({ id: task_id, role: 'user', content: `💭 ${question}` }, null),
    ]);
    await chat.transport.runBackground(question);
  }
  engine.say('background.complete', { task_id: 'b2', text: 'Yes' });
  // Two questions and the first answer make three rows. When b1 is answered after that, its answer
  // has to be inserted at index 1, above rows that are there already.
  await vi.waitFor(() => expect(chat.read()).toHaveLength(3));
  engine.say('background.complete', { task_id: 'b1', text: 'No' });
  await rests(chat);
  expect(chat.read()).toEqual(['user 💭 Slow?', 'agent [bg b1] No', 'user 💭 Quick?', 'agent [bg b2] Yes']);
});

test('a side answer that can’t be stored is shown, and ends the waiting', async () => {
  const chat = openPage();
  api.recordSessionBackgroundExchange.mockRejectedValue(new Error('disk full'));
  await chat.transport.runBackground('Why?');
  expect(chat.transport.view().backgroundPending).toBe(true);
  engine.say('background.complete', { task_id: 'b1', text: 'Aside' }, 'a session that was left');
  await rests(chat);
  expect(chat.read()).toEqual(['agent [bg b1] Aside']);
});

test('what an engine elsewhere has answered since Quorvel was closed is fetched, stored and shown', async () => {
  const asked = { kind: 'user', id: BACKGROUND_SYNTHETIC_ID_BASE + 1, content: '💭 Why?', sideTask: 'b1' } as const;
  const transcript = createTranscript(dbItemsToChatMessages([asked]), (draw) => draw());
  api.getSessionMessages.mockResolvedValue([{ kind: 'assistant', id: 2, content: 'Aside' }] as never);
  // This page holds no pending task for b1, so parent and question come from the record; the
  // answer is shown because parentSessionId equals the open conversation's stored id.
  const state = { owned: true, completed: false, parentDeleted: false, parentSessionId: STORED_ID, question: 'Why?' };
  api.getSessionBackgroundTaskState.mockResolvedValue(state);
  const chat = openPage({ connectionMode: 'ssh', ostrelSessionId: STORED_ID, transcript });
  expect(transcript.rows()[0]).toHaveProperty('historyNoReply');
  await chat.transport.takeUp(true);
  await vi.waitFor(() => expect(chat.read()).toEqual(['user 💭 Why?', 'agent [bg b1] Aside']));
  expect(transcript.rows()[0]).not.toHaveProperty('historyNoReply');
  expect(api.recordSessionBackgroundExchange).toHaveBeenCalledOnce();
});

test('a side question whose engine dies doesn’t keep the tab at work', async () => {
  const chat = openPage();
  await chat.transport.runBackground('Why?');
  // With the resume refused and no answer stored, b1 has to be given up: its row carries an error
  // and no content.
  engine.methods['session.resume'] = () => refuse(5000, 'out of order');
  engine.drop();
  await rests(chat);
  expect(chat.read()).toEqual([expect.stringContaining('✗')]);
});

test('a task that nobody could be recorded to own is given up', async () => {
  api.recordSessionBackgroundTask.mockResolvedValue(false);
  const chat = openPage();
  expect(await chat.transport.runBackground('Why?')).toHaveProperty('error');
  // The answer comes too late: b1 was settled when recording failed, so no row appears for it.
  engine.say('background.complete', { task_id: 'b1', text: 'Aside' });
  await rests(chat);
  expect([chat.read(), api.deleteSession.mock.calls]).toEqual([[], [['b1', undefined]]]);
});

test('a command follows its alias, not for ever, and is not run twice when its answer is lost', async () => {
  const chat = openPage();
  const sys = vi.fn();
  // 'loop' points to itself, so following it would never end without a limit; any other command
  // leads to /compress.
  engine.methods['slash.exec'] = ({ command }) => ({
    type: 'alias',
    target: command === 'loop' ? '/loop' : '/compress',
  });
  engine.methods['session.compress'] = () => ({
    status: 'compressed',
    removed: 4,
    before_tokens: 90,
    after_tokens: 20,
  });
  await chat.transport.execSlash('/compact the plan', sys);
  // What was typed after the alias goes along as the focus, and 90 − 20 tokens gives the 70 in the
  // message.
  expect([engine.sent('session.compress')[0]?.focus_topic, sys.mock.lastCall]).toEqual([
    'the plan',
    ['已压缩,移除 4 条消息 · 省下约 70 tokens'],
  ]);
  expect(await chat.transport.execSlash('/loop', sys)).toEqual({
    kind: 'error',
    message: '/loop: alias chain too deep',
  });
  // The connection drops while the command is out. It may have been run, so asking again through
  // command.dispatch could run it twice.
  engine.methods['slash.exec'] = () => engine.drop() ?? {};
  expect(await chat.transport.execSlash('/undo', sys)).toMatchObject({ kind: 'error' });
  expect(engine.asked('command.dispatch')).toEqual([]);
});

test('a command starts a gateway again that was stopped on an SSH host, as a message does', async () => {
  Object.assign(api, { dashboardStatus: async () => ({ running: false, errorCode: 'ssh-gateway-stopped' }) });
  const commands = openPage({ connectionMode: 'ssh' }).transport;
  engine.methods['commands.catalog'] = () => ({ pairs: [] });
  expect(await commands.getCommandCatalog()).toEqual({ pairs: [] });
  engine.methods['slash.exec'] = () => ({ output: 'Fine' });
  const { transport } = openPage({ connectionMode: 'ssh' });
  expect(await transport.execSlash('/status', vi.fn())).toEqual({ kind: 'done' });
});

test('a refusal counts as one also without a number: the command is asked for another way, the prompt comes back', async () => {
  const chat = openPage();
  // Throws without an error code, unlike refuse(), which is given one. The engine did answer, so
  // here command.dispatch may be tried.
  const decline = () => {
    throw new Error('no');
  };
  engine.methods['slash.exec'] = decline;
  engine.methods['command.dispatch'] = ({ name, arg }) => ({ type: 'skill', message: `${name}: ${arg}` });
  const outcome = { kind: 'send', message: 'plain-words: this text', source: 'skill' };
  expect(await chat.transport.execSlash('/plain-words this text', vi.fn())).toEqual(outcome);
  engine.methods['prompt.submit'] = decline;
  await chat.send('Hi');
  expect(chat.options().onUnsubmittedMessage).toHaveBeenCalledWith('Hi', [], expect.anything());
});

// The columns are what happens, whether the stop is for an image, the events heard after it, and
// what it must report. For an image the end of t1 isn't enough: session.info must follow with
// running false.
test.each([
  ['the turn ends', false, ['message.complete'], true],
  ['another turn begins', false, ['message.start'], false],
  ['nothing is heard', false, [], false],
  ['the engine isn’t idle for the image', true, ['message.complete'], false],
  ['the engine is idle for the image', true, ['message.complete', 'session.info'], true],
])('a precise stop when %s', async (_, forImage, events, stopped) => {
  const { transport } = await answering();
  vi.useFakeTimers();
  try {
    const stop = (forImage ? transport.captureImageInterrupt() : transport.captureStopForClose())?.();
    // A stop that is under way holds tab.onEvent, so a second one can't be captured beside it.
    expect(transport.captureStopForClose()).toBeUndefined();
    for (const type of events) engine.say(type, { turn_id: type === 'message.start' ? 't2' : 't1', running: false });
    // As long as the stop's own time limit: where the events have settled nothing, its timer now
    // makes it report false.
    await vi.advanceTimersByTimeAsync(10_000);
    expect(await stop).toBe(stopped);
  } finally {
    vi.useRealTimers();
  }
});

test('a message that waits for its server is withdrawn by the stop of its closing tab', async () => {
  api.startDashboard.mockResolvedValueOnce({ supported: true, running: false, error: SERVER_AT_WORK } as never);
  const chat = openPage();
  const sent = chat.send('Hi');
  // The stop can be captured only once the message is being prepared, which the progress text
  // shows. Nothing has left yet, so the message is withdrawn without an interrupt.
  await vi.waitFor(() => expect(chat.page.progress).toContain('后台任务'));
  expect(await chat.transport.captureStopForClose()?.()).toBe(true);
  await sent;
  expect(engine.sent('prompt.submit')).toEqual([]);
});

test('a correction spoken in a call reaches the very turn, in its profile', async () => {
  const execution = { turn_id: 'a'.repeat(32), stored_session_id: STORED_ID };
  engine.methods['prompt.submit'] = () => ({ status: 'streaming', execution });
  const chat = openPage({ profile: 'work' });
  const correct = Promise.withResolvers<(id: string, text: string) => Promise<unknown>>();
  // The turn hands out its correcting function through onVoiceExecution, and the promise catches
  // it for use after the send.
  const task = { ...createTurn('user-voice-task'), onVoiceExecution: correct.resolve };
  chat.activeTurnRef.current = activateTurn(task, 0);
  await chat.transport.sendMessage('Book a table');
  await (await correct.promise)('c1', 'For three');
  expect(engine.sent('session.redirect_owned_turn')).toMatchObject([
    { expected_turn_id: execution.turn_id, text: 'For three', profile: 'work' },
  ]);
});

test('voice rows go in batches, each once, and count only when they are named back', async () => {
  engine.methods['runtime.capabilities'] = () => ({ realtime_voice_history: 1 });
  let lacking = 1;
  // Names back all but the first `lacking` ids: with 1 the batch counts as unconfirmed, with 0 as
  // written.
  engine.methods['session.append_voice_transcript'] = ({ messages }) => ({
    stored_session_id: STORED_ID,
    accepted: (messages as { platform_message_id: string }[]).map((it) => it.platform_message_id).slice(lacking),
  });
  const chat = openPage();
  const write = await chat.transport.prepareVoiceHistory();
  // Row v5 is blank and is left out, so 41 rows make 40 to write: batches of 32 and 8.
  const rows = [...Array(41).keys()].map((id) => ({ id: `v${id}`, role: 'user', content: id === 5 ? ' ' : 'word' }));
  await expect(write(rows)).rejects.toThrow('voice-history-not-confirmed');
  lacking = 0;
  // Two writes of the same rows at once must send them only once. With the failed first batch that
  // makes three requests: 32, again 32, then 8, the last without the proof.
  await Promise.all([write(rows), write(rows)]);
  const batches = engine.sent('session.append_voice_transcript');
  expect(batches.map((it) => `${(it.messages as []).length} ${it.desktop_submit_proof}`)).toEqual([
    '32 proof',
    '32 proof',
    '8 undefined',
  ]);

  // Compressed, the conversation goes on under another id, and what it had isn't written there again.
  const spoken = (id: string) => ({ id, role: 'user', content: 'word' });
  engine.methods['session.append_voice_transcript'] = ({ stored_session_id, messages }) => ({
    stored_session_id: stored_session_id as string,
    accepted: (messages as { platform_message_id: string }[]).map((it) => it.platform_message_id),
  });
  engine.say('session.info', { stored_session_id: 'child', running: false });
  expect(chat.transport.isInPlaceOf(STORED_ID)).toBe(true);
  await write([...rows, spoken('later')]);
  engine.drop();
  engine.methods['session.resume'] = () => ({ session_id: 'e5f6a7b8', running: false, info: sessionInfo() });
  // A retry after the lost connection sends 'later' again, though it was named back, along with
  // 'last'; the rows from before the compression still stay out.
  await write.retry([...rows, spoken('later'), spoken('last')]);
  const ids = engine.sent('session.append_voice_transcript').slice(3);
  expect(ids).toMatchObject([
    { stored_session_id: 'child', messages: [{ platform_message_id: 'later' }] },
    { stored_session_id: 'child', messages: [{ platform_message_id: 'later' }, { platform_message_id: 'last' }] },
  ]);
});
