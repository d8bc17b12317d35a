/*
 * Runs the engine as a real process and checks both what a client hears and what stays on disk.
 * One installation and one server are shared; each conversation gets its own connection, on which
 * tests submit prompts and wait for events. Many prompts begin with "!" and call up a fixed scene,
 * so the order of events can be compared word for word. The store is read directly from the
 * engine's SQLite file. Tests of gateways and installers use data folders of their own, so that
 * they leave the shared one alone.
 */
import { execFileSync, spawn } from 'node:child_process';
import { createHmac } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { installEngine } from '../../scripts/engine-payload.ts';
import { freePort } from '../../tests/ports.ts';
import { type Chat, type Engine, startEngine } from './chat.ts';

const home = mkdtempSync(join(tmpdir(), 'engine-'));
/**
 * 32 bytes in hex. The engine gets them at its start, and the test of the desktop user signs its
 * proof with the same key.
 */
const initiatorKey = '5a'.repeat(32);
let engine: Engine;

beforeAll(async () => {
  // The installation must be complete first, because startEngine runs the Python that it puts
  // under home.
  await installEngine(home);
  engine = await startEngine(home, { QUORVEL_DESKTOP_INITIATOR_KEY: initiatorKey });
});

afterAll(async () => {
  // The engine is undefined if the installation failed. It is stopped before its folder goes, as
  // it may still write there.
  await engine?.stop();
  rmSync(home, { recursive: true, force: true });
});

/**
 * Gives two ids: `id` names the live session in requests, `stored` the conversation in the
 * database, which is also what a resume asks for. The wait for session.info makes sure that the
 * events of the opening have come before a test sends its prompt.
 */
async function open(): Promise<{ chat: Chat; id: string; stored: string }> {
  const chat = await engine.chat();
  const { session_id, stored_session_id } = await chat.request('session.create', { source: 'desktop' });
  await chat.next('session.info');
  return { chat, id: `${session_id}`, stored: `${stored_session_id}` };
}

/**
 * For states that no awaited event announces, such as a row in the store or the end of a process.
 */
const until = (done: () => boolean) => vi.waitFor(() => expect(done()).toBe(true), { interval: 10 });

/**
 * Waits for the end of a turn. A report without the field `running` doesn't count, and since next
 * moves on, a second call waits for a second turn.
 */
const idle = (chat: Chat) => chat.next('session.info', ({ running }) => running === false);

/** The order of events since the prompt, with "running" and "idle" for the reports, and repeats left out. */
function order(chat: Chat): string {
  // The first two events belong to the opening, not to the prompt.
  const events = chat.events
    .slice(2)
    .map(({ type, payload }) =>
      type === 'session.info' ? (payload.running ? 'running' : 'idle') : type.replace('message.', ''),
    );
  // Only neighbours are merged: "start delta delta complete" becomes "start delta complete", while
  // a second "running" after another event stays, as the scene "!compact" shows.
  return events.filter((name, index) => name !== events[index - 1]).join(' ');
}

/**
 * Column names can't be bound as parameters, so they go into the text of the query, while the
 * session id is bound. The id breaks ties between messages with an equal timestamp. The file is
 * opened for reading only and closed at once, as the engine is at work on it.
 */
function rows(stored: string, columns = 'role, content') {
  const store = new DatabaseSync(join(home, 'state.db'), { readOnly: true });
  const found = store
    .prepare(`SELECT ${columns} FROM messages WHERE session_id = ? ORDER BY timestamp, id`)
    .all(stored);
  store.close();
  return found.map((row) => ({ ...row })) as Record<string, string>[];
}

/**
 * What one subagent reports after its start. A batch here has three tasks, so the expected orders
 * repeat it three times.
 */
const child = 'subagent.thinking subagent.tool subagent.complete';

// Each row is a prompt and the order of its events. The half emoji is a lone surrogate, which
// UTF-8 can't hold, and its turn must still end like any other. "!fail" still ends in a complete,
// while "!refs" brings an error in its place. In "!delegate:now" the subagents finish before the
// tool does.
test.each([
  ['Hello', 'running start delta complete idle'],
  ['half of an emoji: \ud83d', 'running start delta complete idle'],
  ['!think', 'running start reasoning.delta delta complete idle'],
  ['!tool', 'running start tool.start tool.progress tool.complete tool.start tool.complete delta complete idle'],
  ['!fail:invalid_api_key', 'running start complete idle'],
  ['!refs', 'running start error idle'],
  [
    '!delegate:now',
    `running start tool.start subagent.start ${child} ${child} ${child} tool.complete delta complete idle`,
  ],
  ['!compact', 'running start status.update running delta complete idle'],
])('the order of events of "%s"', async (text, expected) => {
  const { chat, id } = await open();
  expect(await chat.request('prompt.submit', { session_id: id, text, queued: true })).toEqual({ status: 'streaming' });
  await idle(chat);
  expect(order(chat)).toBe(expected);
  // The reply must come before the first event of the turn, so that a client knows its prompt was
  // taken before the answer begins.
  expect(chat.log.indexOf('reply prompt.submit')).toBeLessThan(chat.log.indexOf('message.start'));
  chat.close();
});

test('tools leave their calls and results in the store', async () => {
  const { chat, id, stored } = await open();
  await chat.request('prompt.submit', { session_id: id, text: '!tool' });
  await idle(chat);
  // Six rows are expected: the prompt, a call and its result, a second call and its result, and
  // the answer. The gaps skip the second pair.
  const [asked, reading, read, , , answer] = rows(stored, 'role, content, tool_calls, tool_call_id, tool_name');
  expect(asked).toMatchObject({ role: 'user', content: '!tool' });
  // The calls are kept as JSON text. The id inside ties a call to its result, which repeats it as
  // tool_call_id.
  const [call] = JSON.parse(reading?.tool_calls ?? '');
  expect(call.function).toEqual({ name: 'read_file', arguments: '{"path":"a.txt"}' });
  expect(read).toMatchObject({ role: 'tool', tool_call_id: call.id, tool_name: 'read_file' });
  expect(answer).toMatchObject({ role: 'assistant', content: expect.stringContaining('two lines') });
  chat.close();
});

describe('what waits for the user', () => {
  test.each([
    ['!clarify', 'clarify', { answer: 'Tea' }, 'So it is Tea.'],
    ['!secret', 'secret', { value: 'hush' }, 'Thank you.'],
    ['!secret:sudo', 'sudo', { password: '' }, 'I go on without.'],
  ])('%s', async (text, kind, answer, reply) => {
    const { chat, id } = await open();
    await chat.request('prompt.submit', { session_id: id, text });
    // The kind names both ends: "clarify" waits for clarify.request and answers with
    // clarify.respond. The request_id tells the engine which question is meant.
    const { request_id } = await chat.next(`${kind}.request`);
    await chat.request(`${kind}.respond`, { request_id, ...answer });
    expect(await chat.next('message.complete')).toMatchObject({ text: reply });
    chat.close();
  });

  test.each([
    ['once', 'completed'],
    ['deny', 'failed'],
  ])('an approval answered with "%s"', async (choice, status) => {
    const { chat, id } = await open();
    await chat.request('prompt.submit', { session_id: id, text: '!approve' });
    await chat.next('approval.request');
    // An approval is answered by session, without the id of a request, so the order of the answers
    // matters when several wait.
    await chat.request('approval.respond', { session_id: id, choice, all: false });
    // A denial doesn't break off the scene: the tool still completes, with the status "failed".
    expect(await chat.next('tool.complete')).toMatchObject({ name: 'terminal', status });
    chat.close();
  });

  test('two approvals at once, the older answered first', async () => {
    const { chat, id } = await open();
    await chat.request('prompt.submit', { session_id: id, text: '!approve:two' });
    // Both requests must have arrived before either is answered; otherwise there would never be
    // two waiting at once.
    for (const command of ['rm -r build', 'git push --force']) {
      expect(await chat.next('approval.request')).toMatchObject({ command });
    }
    // An answer names no command. The first one, "deny", must reach the older request, so the
    // first completion is the failed one and the second succeeds.
    for (const [choice, status] of [
      ['deny', 'failed'],
      ['once', 'completed'],
    ]) {
      await chat.request('approval.respond', { session_id: id, choice, all: false });
      expect(await chat.next('tool.complete')).toMatchObject({ status });
    }
    chat.close();
  });

  test('a question that nobody answers', async () => {
    const { chat, id } = await open();
    await chat.request('prompt.submit', { session_id: id, text: '!clarify:0' });
    // The expired question must not hold the turn up: the conversation becomes idle without an
    // answer.
    const { request_id } = await chat.next('clarify.expire');
    await idle(chat);
    // A late answer to a known question is no error and says "expired", whereas an id that was
    // never given out is refused with 4009.
    expect(await chat.request('clarify.respond', { request_id, answer: 'late' })).toEqual({ status: 'expired' });
    await expect(chat.request('clarify.respond', { request_id: 'x' })).rejects.toMatchObject({ code: 4009 });
    chat.close();
  });
});

test('a delegated batch ends after its turn and brings a turn of its own', async () => {
  const { chat, id, stored } = await open();
  await chat.request('prompt.submit', { session_id: id, text: '!delegate' });
  // Two turns are awaited: the one that delegates, and the one that the finished batch starts
  // without a prompt.
  await idle(chat);
  await idle(chat);
  // Here the tool completes before the subagents start, and the turn goes idle before they are
  // done. This is the difference from "!delegate:now" above.
  const first = 'running start tool.start tool.complete subagent.start delta complete idle';
  expect(order(chat)).toBe(`${first} ${child} ${child} ${child} running start delta complete idle`);
  // Ordinary rows have no display_kind, so the filter leaves the row of the batch. Its metadata
  // counts three tasks, two completed and one failed.
  const [done] = rows(stored, 'display_kind, display_metadata').filter((row) => row.display_kind);
  expect(done?.display_kind).toBe('async_delegation_complete');
  expect(JSON.parse(done?.display_metadata ?? '')).toMatchObject({
    task_count: 3,
    completed_count: 2,
    failed_count: 1,
  });
  chat.close();
});

test('while a turn runs: busy, queued, stopped', async () => {
  const { chat, id } = await open();
  await chat.request('prompt.submit', { session_id: id, text: '!slow' });
  // Waiting for the first delta makes sure that the turn is under way when the next prompt comes.
  await chat.next('message.delta');
  // With require_idle the engine refuses a prompt during a turn; without it, as with the receipt
  // below, the prompt is queued.
  const refused = chat.request('prompt.submit', { session_id: id, text: 'x', require_idle: true });
  await expect(refused).rejects.toMatchObject({ code: 4009, message: 'session busy' });
  expect(await chat.request('session.interrupt', { session_id: id })).toEqual({ status: 'interrupted' });
  // The text is what had been said up to the interruption, which is the first piece only.
  expect(await chat.next('message.complete')).toMatchObject({ status: 'interrupted', text: '1 ' });
  await idle(chat);
  // Interrupting when nothing runs is no error; the answer just says so.
  expect(await chat.request('session.interrupt', { session_id: id })).toEqual({ status: 'idle' });

  // Cut back to the opening, so that order sees only the turns that follow. The position kept by
  // next isn't moved back, so next would pass over new events from here on; the test looks into
  // the list itself instead.
  chat.events.length = 2;
  await chat.request('prompt.submit', { session_id: id, text: '!think' });
  // The receipt gives the id of the queued turn. Without it the test couldn't tell the end of the
  // second turn from that of the first.
  const receipt = { session_id: id, text: 'second', queued: true, request_execution_receipt: true };
  const { status, execution } = await chat.request('prompt.submit', receipt);
  expect(status).toBe('queued');
  const turn = (execution as { turn_id: string }).turn_id;
  await until(() => chat.events.some(({ type, payload }) => type === 'message.complete' && payload.turn_id === turn));
  // The pattern has no end mark, because the last idle may not have arrived when the complete has.
  expect(order(chat)).toMatch(/^running start reasoning.delta delta complete idle running start delta complete/);
  chat.close();
});

test('what the user says during a scene is answered after it', async () => {
  const { chat, id } = await open();
  await chat.request('prompt.submit', { session_id: id, text: '!tool' });
  // The steer must arrive while the scene is still running, hence the wait for its first tool.
  await chat.next('tool.start');
  expect(await chat.request('session.steer', { session_id: id, text: '!show:moa' })).toEqual({ status: 'redirected' });
  // Two paragraphs in one message: what the user adds is answered within the running turn, not in
  // a new one.
  expect(await chat.next('message.complete')).toMatchObject({
    text: expect.stringMatching(/button.\n\nYou have seen/),
  });
  chat.close();
});

test('a background prompt answers the conversation that asked', async () => {
  const { chat, id } = await open();
  const { task_id } = await chat.request('prompt.background', { session_id: id, text: '!tool' });
  expect(await chat.next('background.complete')).toMatchObject({ task_id, text: expect.stringContaining('two lines') });
  // Neither the tools nor the running state of the background work show up in the conversation
  // that asked for it.
  expect(order(chat)).toBe('background.complete');
  chat.close();
});

test('a turn survives its connection; a resume takes it over', async () => {
  const { chat, id, stored } = await open();
  await chat.request('prompt.submit', { session_id: id, text: '!drop' });
  // The test doesn't close this connection itself; the scene makes the engine end it in the middle
  // of the turn.
  await chat.closed;
  const again = await engine.chat();
  // The resume asks with the stored id and gets the same live id back, so it has joined the
  // running session rather than started another.
  expect(await again.request('session.resume', { session_id: stored })).toMatchObject({ session_id: id });
  const third = await engine.chat();
  await third.request('session.route', { session_id: id });
  // The third connection takes the session by asking for its route, and the one that held it is
  // told.
  expect(await again.next('session.reclaimed')).toEqual({ session_id: id });
  // The last part of the answer reaches the store although the connection that asked for it is
  // long gone.
  await until(() => rows(stored).some(({ role, content }) => role === 'assistant' && content?.endsWith('part 6 ')));
  await third.request('session.close', { session_id: id });
  // Closing ends the live session, so its id is unknown (4001), but the stored conversation can
  // still be resumed. A stored id that doesn't exist gives 4007.
  await expect(third.request('session.route', { session_id: id })).rejects.toMatchObject({ code: 4001 });
  expect(await third.request('session.resume', { session_id: stored })).toMatchObject({ stored_session_id: stored });
  await expect(third.request('session.resume', { session_id: 'x' })).rejects.toMatchObject({ code: 4007 });
  again.close();
  third.close();
});

test('a compressed conversation goes on in a child of the stored one', async () => {
  const { chat, id, stored } = await open();
  for (const text of ['one', 'two']) {
    await chat.request('prompt.submit', { session_id: id, text });
    await idle(chat);
  }
  // Two prompts with an answer each make the four messages that are removed.
  expect(await chat.request('session.compress', { session_id: id })).toMatchObject({
    status: 'compressed',
    removed: 4,
  });
  // The report after the compression names the new stored conversation. The old id must not be
  // used to read what follows.
  const { stored_session_id } = await idle(chat);
  expect(stored_session_id).not.toBe(stored);
  // A matcher, not a text, so it can stand inside the expected rows here and again after the
  // second compression.
  const summary = expect.stringMatching(/^\[CONTEXT COMPACTION — REFERENCE ONLY\] Earlier turns/);
  expect(rows(`${stored_session_id}`)).toEqual([{ role: 'user', content: summary }]);

  await chat.request('prompt.submit', { session_id: id, text: '!compact' });
  const { stored_session_id: last } = await idle(chat);
  // "!compact" compresses once more during a turn. The newest child then holds the summary, the
  // prompt itself and its answer.
  expect(rows(`${last}`).map(({ content }) => content)).toEqual([summary, '!compact', expect.any(String)]);
  chat.close();
});

test('files and images of a prompt are kept', async () => {
  const { chat, id, stored } = await open();
  const image = { session_id: id, content_base64: btoa('png'), filename: 'a.PNG' };
  expect(await chat.request('image.attach_bytes', image)).toMatchObject({ attached: true });
  // The name points out of the folder. Only its last part may survive, behind a number, as the
  // pattern below demands: attachments/, digits, "-notes.txt".
  const file = { session_id: id, name: '../../notes.txt', data_url: 'data:text/plain;base64,aGk=' };
  const { ref_text } = await chat.request('file.attach', file);
  expect(ref_text).toMatch(new RegExp(`^@file:"${home}/attachments/\\d+-notes.txt"$`));
  // A path without a file is answered with attached false, not with an error.
  expect(await chat.request('file.attach', { session_id: id, path: '/nowhere' })).toMatchObject({ attached: false });
  await chat.request('prompt.submit', { session_id: id, text: 'look' });
  // The image wasn't named in the prompt; the engine adds its path on a line of its own. The kept
  // name is built anew, with the ending of "a.PNG" in lower case.
  expect(rows(stored)[0]?.content).toMatch(new RegExp(`^look\n@image:${home}/images/upload_\\d{8}_\\d{6}_\\d+\\.png$`));
  chat.close();
});

test('only a valid proof marks a conversation as begun by the desktop user', async () => {
  // The value is both the case and the expected mark: null stands for a proof that doesn't fit,
  // after which the column must stay empty.
  for (const kind of ['desktop_user', null]) {
    const { chat, id, stored } = await open();
    // The proof covers both ids and the text, joined by NUL characters in this order. In the
    // second round it is made with the right key but over other words than "hi", so it must not
    // count.
    const claim = ['quorvel-desktop-first-submit-v1', 'default', id, stored, kind ? 'hi' : 'something else'];
    // The key is hex text and has to be decoded first: the HMAC needs the 32 bytes, not the 64
    // characters.
    const proof = createHmac('sha256', Buffer.from(initiatorKey, 'hex')).update(claim.join('\0')).digest('hex');
    await chat.request('prompt.submit', { session_id: id, text: 'hi', desktop_submit_proof: proof });
    const store = new DatabaseSync(join(home, 'state.db'), { readOnly: true });
    const row = store.prepare('SELECT initiator_kind FROM sessions WHERE id = ?').get(stored);
    store.close();
    expect(row?.initiator_kind).toBe(kind);
    chat.close();
  }
});

test('the route of a request replaces the profile’s, and holds after a resume', async () => {
  const { chat, id, stored } = await open();
  // The refused value comes first, so the route that is set next also shows that the failure left
  // the session usable.
  await expect(chat.request('config.set', { session_id: id, key: 'model', value: 'nonsense' })).rejects.toThrow();
  await chat.request('config.set', { session_id: id, provider: 'custom', model: 'm', base_url: 'http://10.0.0.9/v1' });
  await chat.request('prompt.submit', { session_id: id, text: '!tool' });
  await idle(chat);
  // Closing drops the live session, so the route found after the resume must have been kept with
  // the stored conversation.
  await chat.request('session.close', { session_id: id });
  const { session_id } = await chat.request('session.resume', { session_id: stored });
  const { route } = await chat.request('session.route', { session_id });
  // The address lies in a private network, which the engine reports as the kind "local".
  expect(route).toMatchObject({ provider: 'custom', model: 'm', base_url: 'http://10.0.0.9/v1', route_kind: 'local' });
  chat.close();
});

test('a conversation finds a provider with a row where that row says, and nowhere without one', () => {
  const place = mkdtempSync(join(tmpdir(), 'engine-route-'));
  const row = (name: string) => `  - {name: ${name}, base_url: "http://new/v1", api_key: k}\n`;
  // The profile's own model names a provider that has no row below, and an old address along with
  // it.
  const left = 'model: {provider: custom:quorvel-box-gone, default: m, base_url: "http://old/v1"}\n';
  writeFileSync(join(place, 'config.yaml'), `${left}custom_providers:\n${row('quorvel-box-chat')}${row('Mine')}`);
  // Asks the engine's choice of route directly, without a server. It prints one line for each
  // provider: the address, or the text of the error.
  const program = `import json, pathlib, sys
from agent.route import RouteError, choose
from ostrel_cli.config import Profile
home = pathlib.Path(sys.argv[1])
for provider in sys.argv[2:]:
    try:
        print(choose(Profile("default", home, home), {}, {"provider": provider, "model": "m", "base_url": "http://old/v1"}).base_url)
    except RouteError as error:
        print(error)`;
  // The keys are the arguments and the values the expected lines, in the same order. A row wins
  // over the address that the request brings, with or without "custom:" and whatever the case of
  // its name. A "custom:" name without a row is an error and doesn't fall back to the old address;
  // plain "custom" and other names use it.
  const addresses = {
    'quorvel-box-chat': 'http://new/v1',
    'custom:quorvel-box-chat': 'http://new/v1',
    'custom:mine': 'http://new/v1',
    'custom:quorvel-box-gone': 'No address is known for the provider custom:quorvel-box-gone.',
    'custom:gone': 'No address is known for the provider custom:gone.',
    custom: 'http://old/v1',
    'another-quorvel-box': 'http://old/v1',
  };
  const checkout = join(home, 'ostrel-agent');
  const words = ['-B', '-c', program, place, ...Object.keys(addresses)];
  const said = execFileSync(join(checkout, 'venv/bin/python'), words, { cwd: checkout, encoding: 'utf8' });
  rmSync(place, { recursive: true });
  expect(said.trim().split('\n')).toEqual(Object.values(addresses));
});

test('a model answers, and may be steered, refuse or hang up', async () => {
  // The model runs as a process of its own, so that the test can really end it later. Port 0 lets
  // the system choose, and the first output is the address to use.
  const server = spawn(process.execPath, [join(import.meta.dirname, '../model/server.ts'), '--port', '0'], {
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  const base_url = `${(await once(server.stdout, 'data'))[0]}`.trim();
  const { chat, id } = await open();
  // The route is set before each prompt, so that one conversation can go from model to model.
  const ask = async (model: string, text: string) => {
    await chat.request('config.set', { session_id: id, provider: 'custom', model, base_url });
    await chat.request('prompt.submit', { session_id: id, text });
  };
  await ask('practice', 'first');
  const answer = await chat.next('message.complete');
  expect(answer).toMatchObject({ status: 'completed', text: expect.stringContaining('> first') });
  expect(answer.usage).toMatchObject({ context_max: 128000, context_window_fallback: true });
  await idle(chat);

  await ask('practice-slow', 'second');
  await chat.next('message.delta');
  expect(await chat.request('session.steer', { session_id: id, text: 'third' })).toEqual({ status: 'redirected' });
  // Passes over other pieces until one is exactly "This"; only then is the turn interrupted, so
  // the steered answer has begun by that time.
  await chat.next('message.delta', ({ text }) => text === 'This');
  await chat.request('session.interrupt', { session_id: id });
  await idle(chat);

  // An HTTP error and a broken connection both end the turn with the status "error", and the
  // conversation can go on with the next model.
  for (const [model, error] of [
    ['practice-refuses', /^HTTP 402: .*insufficient_balance/],
    ['practice-breaks', /^APIConnectionError: /],
  ] as const) {
    await ask(model, 'x');
    expect(await chat.next('message.complete')).toMatchObject({ status: 'error', error: expect.stringMatching(error) });
    await idle(chat);
  }
  // Closing its input ends the model's process. The wait for the exit makes sure that nothing
  // listens on the port any more, so the next prompt is met with ECONNREFUSED.
  server.stdin.end();
  await once(server, 'exit');
  await ask('practice', 'x');
  expect(await chat.next('message.complete')).toMatchObject({ error: 'APIConnectionError: ECONNREFUSED' });
  chat.close();
});

test('only the files that were attached to a prompt come with it to the model', async () => {
  // The body of the latest request to the model. A repeated request overwrites it, which the
  // checks below rely on.
  let told = '';
  // Called for requests with a picture only. It does nothing at first, so the usual answer
  // follows; the test puts other behaviour in its place later.
  let refuse: (response: ServerResponse) => unknown = () => {};
  const server = createServer(async (request, response) => {
    told = JSON.stringify(JSON.parse(await text(request)));
    if (told.includes('image_url')) await refuse(response);
    // A refusal may have ended or destroyed the response already. One that only wrote a status or
    // a first piece leaves it open, and the usual end is sent after it.
    if (!response.writableEnded && !response.destroyed)
      response.end('data: {"choices":[{"delta":{"content":"Fine."}}]}\n\ndata: [DONE]\n\n');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const base_url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
  const { chat, id, stored } = await open();
  const naming = (name: string) => `See @file:"${join(home, name)}"`;
  const ask = async (prompt: string) => {
    await chat.request('prompt.submit', { session_id: id, text: prompt });
    await idle(chat);
  };
  // Four files are named in the prompt, but keys.txt isn't attached below: its name may reach the
  // model, its content may not.
  const files = { 'notes.txt': 'my notes', 'scan.pdf': '%PDF-1.7', 'letter.docx': 'PK\x03\0', 'keys.txt': 'my keys' };
  for (const [name, content] of Object.entries(files)) writeFileSync(join(home, name), content);
  writeFileSync(join(home, 'table.csv'), Buffer.from('d0d5c3fb', 'hex')); // as a Chinese Windows writes it
  await chat.request('config.set', { session_id: id, provider: 'custom', model: 'any', base_url });
  for (const name of ['notes.txt', 'table.csv', 'scan.pdf', 'letter.docx'])
    await chat.request('file.attach', { session_id: id, path: join(home, name) });
  await ask([...Object.keys(files), 'table.csv'].map(naming).join(' '));
  // The order is that of the prompt: text is put in, while the PDF and the Word file leave a
  // remark that they weren't read. table.csv is named last, so its decoded text ends the pattern.
  expect(told).toMatch(/my notes.*scan.pdf\]\\n\(This file was not read.*docx\]\\n\(This file was not.*keys.txt.*姓名/);
  const store = new DatabaseSync(join(home, 'state.db'));
  // Puts the name of the file into earlier messages of both roles, past the engine. Being named in
  // the history must not bring the content along either.
  for (const role of ['assistant', 'user'])
    store
      .prepare('INSERT INTO messages (session_id, role, content, timestamp) VALUES (?, ?, ?, ?)')
      .run(stored, role, naming('keys.txt'), Date.now() / 1000);
  store.close();
  await ask('Go on.');
  // The attached notes are still sent with a later prompt, and of keys.txt only the name.
  expect([told.includes('my notes'), told.includes('keys.txt'), told.includes('my keys')]).toEqual([true, true, false]);

  await chat.request('image.attach_bytes', { session_id: id, content_base64: btoa('png'), filename: 'a.png' });
  await ask('Look');
  expect(told).toContain('{"type":"text","text":"Look"},{"type":"image_url"');
  // Four ways to turn a picture down: an error status, an error object instead of a stream, an
  // error within the stream, and a lost connection.
  const refusals: (typeof refuse)[] = [
    (response) => response.writeHead(400),
    (response) => response.end('{"error": {"message": "No images, please"}}'),
    (response) => response.write('data: {"error": "No images, please"}\n\n'),
    (response) => response.destroy(),
  ];
  // The loop assigns to the outer variable that the server calls, so each round brings in the next
  // refusal.
  for (refuse of refusals) {
    await ask('And now?');
    // The engine has asked again with a remark in place of the picture, and this second request is
    // the one seen here.
    expect(told).toContain('"Look\\n\\n(A picture was attached here');
  }
  const hangsUp = Promise.withResolvers<void>();
  // Holds the answer back until the turn has been interrupted. The connection is dropped only
  // then, which in the rounds above led to a second request.
  refuse = (response) => hangsUp.promise.then(() => response.destroy());
  await chat.request('prompt.submit', { session_id: id, text: 'Stopped' });
  await until(() => told.includes('Stopped'));
  await chat.request('session.interrupt', { session_id: id });
  await idle(chat);
  hangsUp.resolve();
  // Gives a second request time to arrive; without the pause the check would pass before one could
  // come.
  await wait(500);
  expect(told).toContain('image_url'); // It wasn't sent again without the picture.
  expect(readFileSync(join(home, 'typed-prompts.json'), 'utf8')).not.toMatch(/notes|png/);
  chat.close();
  server.close();
});

test('the gateway records itself and keeps comments when it changes the model', async () => {
  const own = mkdtempSync(join(tmpdir(), 'gateway-'));
  writeFileSync(join(own, 'config.yaml'), '# mine\nmodel:\n  default: a # old\n\n# next\nagent: {}\n');
  // The program comes from the shared home, but the data root is the new folder, so the shared
  // engine's records aren't touched.
  const gateway = await startEngine(home, { OSTREL_HOME: own }, ['gateway']);
  try {
    const record = JSON.parse(readFileSync(join(own, 'gateway.pid'), 'utf8'));
    expect(record).toMatchObject({ pid: gateway.process.pid, kind: 'ostrel-gateway', ostrel_home: own });
    const set = { scope: 'main', provider: 'custom', model: 'm', base_url: 'http://127.0.0.1:1/v1' };
    expect(await (await gateway.get('/api/model/set', set)).json()).toEqual({ ok: true, api_mode: 'chat_completions' });
    // The comment behind the old default goes with the value it stood beside; the ones on lines of
    // their own stay. The middle of the pattern leaves room for the added keys.
    expect(readFileSync(join(own, 'config.yaml'), 'utf8')).toMatch(
      /^# mine\nmodel:\n {2}default: m\n[^#]*\n# next\nagent: {}\n$/,
    );
    // The gateway answers HTTP requests but doesn't accept a chat connection.
    await expect(gateway.chat()).rejects.toThrow();
  } finally {
    await gateway.stop();
    rmSync(own, { recursive: true });
  }
});

test('started by its module’s name, as on Windows, it starts others the same way', async () => {
  const own = mkdtempSync(join(tmpdir(), 'gateway-'));
  const env = { ...process.env, OSTREL_HOME: own, API_SERVER_KEY: 'x', API_SERVER_PORT: `${await freePort()}` };
  const words = ['-m', 'ostrel_cli.main', 'gateway'];
  const program = join(home, 'ostrel-agent');
  // The command returns and leaves a gateway running in the background, whose process id is read
  // from the file.
  execFileSync(join(program, 'venv/bin/python'), [...words, 'restart'], { cwd: program, env });
  const { pid } = JSON.parse(readFileSync(join(own, 'gateway.pid'), 'utf8'));
  // The system ends each argument with a NUL, so the split leaves an empty last item. The slice
  // drops it and the interpreter in front, and what remains must be the words without "restart".
  expect(readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0').slice(1, -1)).toEqual(words);
  const state = () => JSON.parse(readFileSync(join(own, 'gateway_state.json'), 'utf8')).gateway_state;
  await until(() => existsSync(join(own, 'gateway_state.json')) && state() === 'running');
  // Sends SIGTERM. The gateway must write "stopped" before it ends, so once the process is gone a
  // single look at the file is enough.
  process.kill(pid);
  await until(() => !existsSync(`/proc/${pid}`));
  expect(state()).toBe('stopped');
  rmSync(own, { recursive: true });
});

test('two installers at once leave one sound engine, and run nothing of the folder that they were started in', async () => {
  const own = mkdtempSync(join(tmpdir(), 'twice-'));
  // Each of these would leave the file "ran" if it were imported. Python can look for modules in
  // the folder it is started in, where they would stand in for its own of the same name.
  for (const name of ['importlib', 'signal', 'shutil', 'venv'])
    writeFileSync(join(own, `${name}.py`), `open(${JSON.stringify(join(own, 'ran'))}, "a")`);
  const before = process.cwd();
  process.chdir(own);
  // The working folder belongs to the whole test process, so it is set back even if an
  // installation fails.
  await Promise.all([installEngine(own), installEngine(own)]).finally(() => process.chdir(before));
  expect(existsSync(join(own, 'ran'))).toBe(false);
  // One engine is in place and one was moved aside. Any other folder left behind under a name that
  // begins this way would show up here.
  expect(readdirSync(own).filter((name) => name.startsWith('ostrel-agent'))).toEqual([
    'ostrel-agent',
    'ostrel-agent.old',
  ]);
  // Running the command shows that the engine left in place is whole, not just that its folder
  // exists.
  expect(`${execFileSync(join(own, 'ostrel-agent/venv/bin/ostrel'), ['--version'])}`).toMatch(/^Ostrel/);
  rmSync(own, { recursive: true });
});

test('every module of the command line can be read without a trace', () => {
  const program = join(home, 'ostrel-agent');
  // The hook divides by zero as soon as a process is about to be started, so a module that does
  // this while being imported fails the test.
  const read = `import importlib, pkgutil, sys, ostrel_cli
sys.addaudithook(lambda name, args: name in ("subprocess.Popen", "os.posix_spawn") and 1 / 0)
for module in pkgutil.iter_modules(ostrel_cli.__path__): importlib.import_module("ostrel_cli." + module.name)`;
  // With -B Python writes no bytecode files, so the reading leaves nothing in the program's
  // folder.
  execFileSync(join(program, 'venv/bin/python'), ['-B', '-c', read], { cwd: program });
});
