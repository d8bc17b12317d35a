/*
 * Checks what happens to the things an engine asks of the user in the middle of a turn: passwords,
 * secrets, approvals and questions. Most tests start from `askedPage`, which has a turn and one
 * running step, then let the engine speak, drop the line or resume, and look at the transport's
 * view and at what the engine received. Two concerns run through them: a request goes once its
 * step or turn is over, and an answer reaches only what the user was shown. The scripted engine
 * and the stubbed main process are made anew before each test, and single tests replace some of
 * their methods.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import { ChatRunActivity } from '../runs/index.ts';
import { RUNTIME_ID, refuse, type ScriptedEngine, STORED_ID, scriptEngine, sessionInfo } from './engine.fixture.ts';
import { openPage, stubMainProcess } from './page.fixture.ts';

let engine: ScriptedEngine;
beforeEach(() => {
  engine = scriptEngine();
  stubMainProcess();
});

/**
 * Opens a page whose turn `t1` runs the step `c1`, and then lets the engine send the given event.
 * Passing `undefined` for the activity gives a new one, so a test can set the connection mode
 * alone.
 */
async function askedPage(
  type: string,
  payload: object,
  activity = new ChatRunActivity(),
  connectionMode: ConnectionMode = 'local',
) {
  const chat = openPage({ runActivity: activity, connectionMode });
  await chat.send('Install it');
  engine.say('message.start', { turn_id: 't1' });
  // The quotes in the command are on purpose: in JSON they are escaped, so the bare command isn't
  // found in the arguments, and the step has to be matched by the quoted form.
  engine.say('tool.start', { tool_id: 'c1', name: 'terminal', args: { command: 'apt "x"' } });
  engine.say(type, payload);
  return chat;
}

test.each([
  ['sudo.request', { request_id: 'r1', prompt: 'Password' }, 'sudo.respond', 'password'],
  ['secret.request', { request_id: 'r1', env_var: 'KEY' }, 'secret.respond', 'value'],
])('%s waits for its very value, and until that has arrived', async (type, payload, method, name) => {
  const chat = await askedPage(type, payload);
  expect(chat.transport.view().secret).toMatchObject({ requestId: 'r1' });
  // While the engine waits for the user, the page doesn't count as loading; it does again once the
  // answer was taken.
  expect(chat.page.loading).toBe(false);

  engine.methods[method] = () => refuse(5000, 'engine trouble');
  // A refused answer rejects and leaves the request open, so the user can try again.
  await expect(chat.transport.answerSecret('r1', ' pa$$ ')).rejects.toThrow('engine trouble');
  expect(chat.transport.view().secret).not.toBeNull();
  engine.methods[method] = () => ({});
  expect(await chat.transport.answerSecret('r1', ' pa$$ ')).toBe('taken');
  // The spaces at both ends have to arrive as well, since they may belong to the password.
  expect(engine.sent(method).at(-1)).toEqual({ request_id: 'r1', [name]: ' pa$$ ' });
  expect([chat.transport.view().secret, chat.page.loading]).toEqual([null, true]);
});

test.each([
  ['the agent speaks again', () => engine.words('I go on')],
  ['its step is over', () => engine.say('tool.complete', { tool_id: 'c1', name: 'terminal' })],
  ['its turn is over', () => engine.say('message.complete', { turn_id: 't1', text: 'Done' })],
])('nothing is sent any more once %s', async (_, goOn) => {
  const chat = await askedPage('sudo.request', { request_id: 'r1' });
  // Another step that comes and goes leaves the request alone, since it belongs to `c1`, which was
  // running when it came.
  engine.say('tool.start', { tool_id: 'c2', name: 'read_file' });
  engine.say('tool.complete', { tool_id: 'c2', name: 'read_file' });
  expect(chat.transport.view().secret).not.toBeNull();
  goOn();
  expect(chat.transport.view().secret).toBeNull();
  // A late answer isn't an error: it resolves to `over`, and the engine gets nothing.
  expect(await chat.transport.answerSecret('r1', 'late')).toBe('over');
  expect(engine.asked('sudo.respond')).toEqual([]);
});

test.each([
  ['sudo.request', 'sudo.respond', { password: '' }],
  ['secret.request', 'secret.respond', { value: '' }],
  ['approval.request', 'approval.respond', { choice: 'deny' }],
])('a tab that was closed refuses at once what waits and what comes: %s', async (type, method, refusal) => {
  const activity = new ChatRunActivity();
  const chat = await askedPage(type, { request_id: 'r1', command: 'rm' }, activity);
  // The flag is set while `r1` already waits. The call after it refuses that one, and `r2` is
  // refused on arrival, which makes the two answers expected below.
  activity.backgroundClosed = true;
  await chat.transport.skipPendingClarification();
  engine.say(type, { request_id: 'r2', command: 'rm' });
  expect(engine.sent(method)).toEqual([expect.objectContaining(refusal), expect.objectContaining(refusal)]);
  expect(chat.transport.view()).toMatchObject({ secret: null, approval: null });
});

test('a refused step is known as denied, and a request goes with its step', async () => {
  // The description already contains the command, so it becomes the whole text of the step, with
  // no separate reason.
  const chat = await askedPage('approval.request', { command: 'apt "x"', description: 'Installs: apt "x"' });
  expect(chat.transport.view().approval).toMatchObject({ steps: [{ text: 'Installs: apt "x"', callId: 'c1' }] });
  await chat.send('/deny');
  engine.say('tool.complete', { tool_id: 'c1', name: 'terminal', status: 'failed', error: 'refused' });
  expect(chat.transcript.rows()).toContainEqual(expect.objectContaining({ callId: 'c1', denied: true }));

  engine.say('tool.start', { tool_id: 'c2', name: 'terminal', args: { command: 'rm' } });
  engine.say('approval.request', { command: 'rm' });
  // This step fails without a refusal by the user. Its request goes too, but the row must not be
  // marked as denied.
  engine.say('tool.complete', { tool_id: 'c2', name: 'terminal', status: 'failed', error: 'timed out' });
  expect(chat.transport.view().approval).toBeNull();
  expect(chat.transcript.rows()).not.toContainEqual(expect.objectContaining({ callId: 'c2', denied: true }));
});

test('two commands are allowed together, each by an answer of its own, and only those that were shown', async () => {
  const chat = await askedPage('approval.request', { command: 'apt "x"', description: 'Installs' });
  const first = chat.transport.view().approval;
  engine.say('tool.start', { tool_id: 'c2', name: 'terminal', args: { command: 'git push' } });
  engine.say('approval.request', { command: 'git push', description: 'Pushes' });
  const both = chat.transport.view().approval;
  // Neither description contains its command, so reason and text stay apart, and each command is
  // matched to its own running step.
  expect(both?.steps).toEqual([
    { reason: 'Installs', text: 'apt "x"', callId: 'c1' },
    { reason: 'Pushes', text: 'git push', callId: 'c2' },
  ]);
  // A new id tells that the user is asked anew, now for both steps.
  expect(both?.id).not.toBe(first?.id);
  await chat.send('/approve');
  // Two answers for two steps, each with `all: false`, so that none reaches beyond the request it
  // is for.
  expect(engine.sent('approval.respond')).toEqual(
    Array(2).fill({ session_id: RUNTIME_ID, choice: 'once', all: false }),
  );
  expect(chat.transport.view().approval).toBeNull();

  engine.say('tool.complete', { tool_id: 'c1', name: 'terminal', status: 'completed' });
  engine.say('approval.request', { command: 'git push', description: 'Pushes' });
  engine.drop();
  engine.methods['session.resume'] = () => {
    // This request comes in while the connection is being resumed, so the user can't have seen it
    // when approving. Nothing may be sent then: the count stays at 2, and both steps are shown
    // again. `c2` is already taken by the first, so the new one has no `callId`.
    engine.say('approval.request', { command: 'rm -r ~' });
    return { session_id: RUNTIME_ID, running: true, info: sessionInfo() };
  };
  await chat.send('/approve');
  expect(engine.sent('approval.respond')).toHaveLength(2);
  expect(chat.transport.view().approval).toMatchObject({
    unreached: true,
    steps: [{ callId: 'c2' }, { text: 'rm -r ~' }],
  });
});

// Each row gives the resumed session, the process id of the server and whether the request
// survives. A new session id on the same server keeps it; a finished turn or another process id
// ends it.
test.each([
  ['under another id', { session_id: 'e5f6a7b8', running: true }, 7, true],
  ['no longer', { session_id: RUNTIME_ID, running: false }, 7, false],
  ['on another server', { session_id: 'e5f6a7b8', running: true }, 8, false],
])(
  'after a lost connection the turn runs %s: what it asked waits for an answer there, or for none',
  async (...given) => {
    // The first value serves only the title.
    const [, resumed, pid, waits] = given;
    const chat = await askedPage('approval.request', { command: 'rm' });
    engine.say('clarify.request', { request_id: 'q1', question: 'Where?' });
    engine.methods['session.resume'] = () => ({ ...resumed, info: sessionInfo() });
    const connection = { mode: 'local', pid, port: 27000, wsUrl: 'ws://127.0.0.1:27000/api/ws?token=t' };
    vi.stubGlobal('ostrelAPI', { ...window.ostrelAPI, startDashboard: async () => ({ running: true, connection }) });
    engine.drop();
    await vi.waitFor(() => expect(chat.transport.view().activityKnown).toBe(true));
    const { approval, question } = chat.transport.view();
    // Approval and question share one fate: both still wait, or neither does.
    expect([approval !== null, question]).toEqual([waits, waits ? 'q1' : null]);
    if (waits) await chat.send('/approve');
    // The answer has to name the session id that came with the resume, not the one under which the
    // engine asked.
    expect(engine.sent('approval.respond').map((answer) => answer.session_id)).toEqual(waits ? ['e5f6a7b8'] : []);
  },
);

// Each row gives what the resume says differently, the calls that have a result in the store, and
// the approval's reason and the question that are then open.
test.each([
  ['asked again, once the engine says that its turn still runs', {}, [], ['Installs', 'q1']],
  ['forgotten when the turn is over', { running: false }, [], [undefined, null]],
  ['not asked for a step that is over', {}, ['c1'], [undefined, 'q1']],
])('what an engine elsewhere asked an earlier page is %s', async (_, resumed, ended, asked) => {
  const kept = vi.fn(async () => {});
  vi.stubGlobal('ostrelAPI', { ...window.ostrelAPI, keepPageItem: kept, keptPageItems: async () => ({}) });
  // The approval has no command, yet it belongs to `c1`, the only running step. That is why a
  // stored result for `c1` ends it in the last row, while the question stays.
  const earlier = await askedPage('approval.request', { description: 'Installs' }, undefined, 'remote');
  engine.say('clarify.request', { request_id: 'q1', question: 'Where?' });
  earlier.transport.close();

  const call = { id: 2, timestamp: 1, kind: 'tool_call', callId: 'c1', name: 'terminal', args: '{}', assistantId: 2 };
  // A result with the same `callId` is what tells the later page that the step is over.
  const results = ended.map((callId) => ({ ...call, kind: 'tool_result', callId, content: '' }));
  vi.stubGlobal('ostrelAPI', { ...window.ostrelAPI, getSessionMessages: async () => [call, ...results] });
  engine.methods['session.resume'] = () => ({ session_id: 'e5f6', running: true, info: sessionInfo(), ...resumed });
  const later = openPage({ ostrelSessionId: STORED_ID, connectionMode: 'remote' });
  later.transcript.update(() => [{ id: 'db-1', role: 'user', content: 'Install it' }]);
  await later.transport.takeUp(true);
  const seen = () => [later.transport.view().approval?.steps[0]?.reason, later.transport.view().question];
  await vi.waitFor(() => expect(seen()).toEqual(asked));
});

test('what an engine asked waits for an answer again once that engine is back in the place of another', async () => {
  const chat = await askedPage('approval.request', { command: 'rm' });
  // While the page belongs to another engine, the request is hidden but not forgotten: it comes
  // back below without the engine asking again.
  chat.render({ connectionMode: 'remote', isOfOtherEngine: () => true });
  expect(chat.transport.view().approval).toBeNull();
  engine.methods['session.resume'] = () => ({ session_id: 'e5f6', running: true, info: sessionInfo() });
  chat.render({ connectionMode: 'local', isOfOtherEngine: () => false });
  await vi.waitFor(() => expect(chat.transport.view().approval?.steps).toEqual([{ text: 'rm', callId: 'c1' }]));
  await chat.send('/approve');
  // Approved under the new session id, since the resume has replaced the old one.
  expect(engine.sent('approval.respond')).toEqual([{ session_id: 'e5f6', choice: 'once', all: false }]);
});

test('a step that may have asked while the line was away says that it can be stopped, until it is over', async () => {
  // This event asks for nothing; the page merely has a running step when the line breaks.
  const chat = await askedPage('tool.generating', {}, undefined, 'remote');
  const call = { id: 2, timestamp: 1, kind: 'tool_call', callId: 'c1', name: 'terminal', args: '{}', assistantId: 2 };
  // The stored call has no result, so it may be waiting for leave that was asked for while nobody
  // listened.
  vi.stubGlobal('ostrelAPI', { ...window.ostrelAPI, getSessionMessages: async () => [call] });
  engine.methods['session.resume'] = () => ({ session_id: RUNTIME_ID, running: true, info: sessionInfo() });
  engine.drop();
  // The expected word is Chinese for stopping. It is a hint only: the page goes on loading, and
  // the hint goes with the step.
  await vi.waitFor(() => expect(chat.page.progress).toContain('停止'));
  expect(chat.page.loading).toBe(true);
  engine.say('tool.complete', { tool_id: 'c1', name: 'terminal' });
  expect(chat.page.progress).toBeNull();
});

test('what a turn asked goes when the next one begins, though its end was never heard', async () => {
  const chat = await askedPage('approval.request', { command: 'rm' });
  // No `message.complete` came for `t1`, so the start of `t2` is the only sign that the first turn
  // is over.
  engine.say('message.start', { turn_id: 't2' });
  expect(chat.transport.view().approval).toBeNull();
});

test('two questions stay open, and each answer names its own', async () => {
  const chat = await askedPage('clarify.request', { request_id: 'q1', question: 'Where?' });
  engine.say('clarify.request', { request_id: 'q2', question: 'When?' });
  engine.methods['clarify.respond'] = () => ({ status: 'ok' });
  // The earliest open question is the one in view. Answering `q2` first leaves `q1` there, and the
  // page starts loading again only after both.
  expect(chat.transport.view().question).toBe('q1');
  await chat.transport.answerQuestion('q2', 'Now');
  expect([chat.transport.view().question, chat.page.loading]).toEqual(['q1', false]);
  await chat.transport.answerQuestion('q1', 'Here');
  expect(chat.read().slice(-2)).toEqual(['question Where? → Here', 'question When? → Now']);
  expect([chat.transport.view().question, chat.page.loading]).toEqual([null, true]);
});

test('an approval that arrived, though its receipt was lost, isn’t given to what the engine asks next', async () => {
  const chat = await askedPage('approval.request', { command: 'apt "x"' });
  engine.methods['session.resume'] = () => ({ session_id: RUNTIME_ID, running: true, info: sessionInfo() });
  // The line breaks before the method returns, so the engine has the approval but the page can't
  // know it.
  engine.methods['approval.respond'] = () => {
    engine.drop();
    return {};
  };
  await chat.send('/approve');
  await vi.waitFor(() => expect(chat.transport.view()).toMatchObject({ approval: { unreached: true } }));
  // With the store out of reach the page can't find out whether the first approval arrived, so the
  // second `/approve` sends nothing and the count stays at 1.
  const getSessionMessages = vi.fn(() => Promise.reject<object[]>(new Error('no line')));
  vi.stubGlobal('ostrelAPI', { ...window.ostrelAPI, getSessionMessages });
  await chat.send('/approve');
  expect(engine.asked('approval.respond')).toHaveLength(1);
  // A stored result for `c1` shows that the step is over. The third `/approve` therefore only
  // clears the request, again without sending.
  const row = { id: 2, timestamp: 1, kind: 'tool_result', callId: 'c1', name: 'terminal', content: 'ok' };
  getSessionMessages.mockResolvedValue([row]);
  await chat.send('/approve');
  expect([engine.asked('approval.respond').length, chat.transport.view().approval]).toEqual([1, null]);
});

test('while an answer is under way no other is given: if it didn’t arrive, the other would be taken in its place', async () => {
  const chat = await askedPage('approval.request', { command: 'apt "x"' });
  // Never settles, so the refusal stays under way until the line is dropped.
  engine.methods['approval.respond'] = () => new Promise(() => {});
  const denied = chat.send('/deny');
  await vi.waitFor(() => expect(engine.asked('approval.respond')).toHaveLength(1));
  engine.say('approval.request', { command: 'ls' });
  // Must not go out, as the refusal has no receipt yet. After the drop both steps still wait for
  // an answer.
  await chat.send('/approve');
  engine.methods['session.resume'] = () => ({ session_id: RUNTIME_ID, running: true, info: sessionInfo() });
  engine.drop();
  await denied;
  expect(engine.asked('approval.respond')).toHaveLength(1);
  expect(chat.transport.view().approval?.steps.map(({ text }) => text)).toEqual(['apt "x"', 'ls']);
});

test('of two commands that begin alike, the one whose step is over is asked about no longer', async () => {
  const chat = await askedPage('tool.generating', {});
  for (const [tool_id, command] of Object.entries({ c2: 'rm -r a', c3: 'rm -r a/b' }))
    engine.say('tool.start', { tool_id, name: 'terminal', args: { command } });
  // `rm -r a` also occurs in the arguments of `c3`, the later step, so a search for the bare text
  // would pick that one. With its closing quote, `"rm -r a"` is found in `c2` alone, and the end
  // of `c2` then takes away the right request.
  for (const command of ['rm -r a', 'rm -r a/b']) engine.say('approval.request', { command });
  engine.say('tool.complete', { tool_id: 'c2', name: 'terminal', status: 'failed', error: 'timed out' });
  expect(chat.transport.view().approval?.steps).toEqual([{ text: 'rm -r a/b', callId: 'c3' }]);
});

test('after a lost line nothing is allowed before the steps were shown that may wait, too', async () => {
  const chat = await askedPage('tool.generating', {});
  engine.methods['session.resume'] = () => ({ session_id: RUNTIME_ID, running: true, info: sessionInfo() });
  engine.drop();
  await vi.waitFor(() => expect(chat.transport.view().activityKnown).toBe(true));
  engine.say('approval.request', { command: 'apt "x"' });
  // Builds a call as the store holds it, with its arguments as JSON text.
  const step = (id: number, callId: string, command: string) => ({
    ...{ id, timestamp: 1, kind: 'tool_call', assistantId: 1, callId, name: 'terminal' },
    args: JSON.stringify({ command }),
  });
  // The page never heard of the start of `unheard`; only the store knows it. It may be waiting as
  // well, and an approval could then go to it instead of `c1`.
  const stored: object[] = [step(2, 'unheard', 'rm -r ~'), step(3, 'c1', 'apt "x"')];
  vi.stubGlobal('ostrelAPI', { ...window.ostrelAPI, getSessionMessages: async () => stored });
  // The first `/approve` sends nothing but brings the unheard step into view, under `others`. The
  // second is given with that step in sight, and so it is sent.
  await chat.send('/approve');
  expect(engine.asked('approval.respond')).toEqual([]);
  expect(chat.transport.view().approval).toMatchObject({
    ...{ unreached: 'unseen', steps: [{ text: 'apt "x"' }], others: [{ text: 'rm -r ~', callId: 'unheard' }] },
  });
  await chat.send('/approve');
  expect(engine.asked('approval.respond')).toHaveLength(1);
});
