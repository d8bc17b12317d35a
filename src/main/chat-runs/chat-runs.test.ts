import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { installEngine } from '../../../scripts/engine-payload.ts';
import { endProcessesIn, engineProcessesIn } from '../../../tests/machine.ts';
import { reservePorts } from '../../../tests/ports.ts';
import type { Caller } from '../../platform/types.ts';
import type { ChatAttachment } from '../../shared/chat/attachment.ts';
import type { SessionModelOverride } from '../../shared/models/session-route.ts';
import { createDashboards } from '../dashboard/index.ts';
import { changeDesktopConfig } from '../engine-files/settings/desktop-config.ts';
import { isApiServerReady, recordedGatewayPid, startGatewayDetailed, stopGatewayAndWait } from '../gateway/index.ts';
import { followProxy } from '../network/index.ts';
import { activeStateDbPath, enginePaths } from '../profile-paths/index.ts';
import { createChatRuns } from './index.ts';
import { sendWithLocalRecovery } from './recovery.ts';
import { type ChatRun, carryRun, type RunParts } from './run.ts';
import { sendMessageViaCli } from './transports/command-line.ts';
import { serverEvents } from './transports/server-events.ts';
import { type ChatStreamCallbacks, type Transport, type Turn, TurnFailure } from './turn.ts';
import { buildUserContent } from './user-content.ts';

vi.mock(import('../accounts/index.ts'), async (real) => ({ ...(await real()), rootUnavailable: () => false }));
// The command line still really runs. The spy only records its calls, which is how a test tells
// the road that a turn took.
vi.mock(import('./transports/command-line.ts'), { spy: true });

/**
 * The install and all data roots lie in here, so cleanup can end the leftover engine processes by
 * this one path.
 */
const folder = mkdtempSync(join(tmpdir(), 'quorvel-runs-'));
const ports = await reservePorts();
const { getPrivateServerClient } = createDashboards();
const runs = createChatRuns({
  getPrivateServerClient,
  // The engine never counts as changed, so whether a turn may be stopped for a close depends on
  // its window and its turn id.
  captureContext: () => () => true,
  captureModelRequest: () => undefined,
  notify: () => {},
  getMainWindow: () => null,
});
const { everywhere } = runs.handlers;
let events: [channel: string, runId: string, ...values: unknown[]][];
/**
 * Pushing returns the new length, which is above zero, so each event counts as delivered. The
 * window is one lasting object because a stop for a close compares it by identity.
 */
const from = { window: {}, gone: false, send: (...event: (typeof events)[number]) => events.push(event) > 0 } as Caller;

beforeAll(() => installEngine(folder));
beforeEach(() => {
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  vi.stubEnv('QUORVEL_INSTALL_HOME', folder);
  // A new root for each test means an empty store, so tests can compare all the stored rows.
  vi.stubEnv('OSTREL_HOME', mkdtempSync(join(folder, 'root-')));
  vi.stubEnv('OSTREL_DESKTOP_DEFAULT_API_PORT', String(ports.first));
  // Without this, the checks for one call or none would also count the calls of earlier tests.
  vi.mocked(sendMessageViaCli).mockClear();
  events = [];
});
afterEach(async () => {
  await startGatewayDetailed(undefined, 1); // joins a recovery that is still under way
  await stopGatewayAndWait();
  await endProcessesIn(folder);
  expect(runs.pendingSends()).toBe(0);
  // Comes after the gateway is stopped, as the stubs name the root and the port that it was
  // started with.
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});
afterAll(() => {
  ports.release();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The quote in the name and the empty type are deliberate: the stored prompt must show the one
 * escaped and the other filled in.
 */
const note: ChatAttachment = { kind: 'text-file', id: '1', name: 'a"b.txt', mime: '', size: 2, text: 'hi' };
const picture: ChatAttachment = {
  kind: 'image',
  id: '2',
  name: 'a.png',
  mime: 'image/png',
  size: 1,
  dataUrl: 'data:image/png;base64,AA==',
};

/**
 * All sends share the run id "r" and the turn id "t". A second send under a run id that is still
 * active aborts the first, so a test must await one turn before it begins the next.
 */
const send = (text: string, more: { files?: ChatAttachment[]; resume?: string; route?: SessionModelOverride } = {}) =>
  runs.handlers.everywhere['send-message'].fromPage(
    from,
    text,
    'default',
    more.resume,
    [],
    more.files,
    '',
    'r',
    more.route,
    't',
  );
const heard = (channel: string) => events.filter(([name]) => name === channel).map(([, , value]) => value);
/**
 * Waits for a truthy value, so an empty chunk would not end the wait.
 */
const first = (channel: string) => vi.waitUntil(() => heard(channel)[0]);

/**
 * Flattens the rows into a plain list of values, so a query should ask for one column. The
 * connection closes as the function returns.
 */
function stored(query = "SELECT content FROM messages WHERE role = 'user'") {
  using db = new DatabaseSync(activeStateDbPath(), { readOnly: true });
  return db.prepare(query).all().flatMap(Object.values);
}

/** By whichever road it began, the conversation is the user's, and belongs in the sidebar. */
const expectListed = () => expect.poll(() => stored('SELECT source FROM sessions')).toEqual(['desktop']);

test('a file goes through the gateway, which is started for it, and the conversation goes on', async () => {
  const { response, sessionId } = await send('!tool', { files: [note] });
  // The chunks that were streamed must add up to exactly the answer that the call returns.
  expect(response).toBe(heard('chat-chunk').join(''));
  expect(response).toContain('two lines');
  expect(heard('chat-tool-event')).toContainEqual(expect.objectContaining({ name: 'read_file', status: 'completed' }));
  expect([events.at(0), events.at(-1)]).toEqual([
    ['chat-session-started', 'r', sessionId],
    ['chat-done', 'r', sessionId],
  ]);
  expect(await send('!think', { resume: sessionId })).toMatchObject({ sessionId });
  expect(heard('chat-reasoning-chunk')).not.toEqual([]);
  // The quote became &quot; and the missing type text/plain. Both prompts are in one store, in
  // order, each once.
  expect(stored()).toEqual(['!tool\n\n<file name="a&quot;b.txt" mime="text/plain">\nhi\n</file>', '!think']);

  await expect(send('!fail:500', { files: [picture] })).rejects.toThrow();
  expect(events.at(-1)?.[0]).toBe('chat-error');
  // The conversation shows its question again, and the picture with it.
  await expect.poll(() => stored('SELECT attachments_json FROM desktop_message_attachments')).toHaveLength(1);
});

test.each(['api_server', 'desktop'])(
  'a question is answered once, and a closing tab stops its turn (%s)',
  async (source) => {
    // With the private server running, the same turns take the other road. Without it they go
    // through the gateway.
    if (source === 'desktop') await getPrivateServerClient('default').start();
    const asking = send('!clarify');
    const { requestId } = (await first('chat-clarify-request')) as { requestId: string };
    const respond = () => everywhere['clarify-respond']({ requestId, answer: 'Turquoise' });
    // The first answer takes the question off the waiting list before it is sent on, so the second
    // finds nothing and gets false.
    expect([await respond(), await respond()]).toEqual([true, false]);
    expect((await asking).response).toContain('Turquoise');
    expect(sendMessageViaCli).not.toHaveBeenCalled();
    await expectListed();

    for (const [word, answer, asked, reply] of [
      ['!approve', 'once', { kind: 'approval', question: 'rm -r build', reason: 'Deletes a folder' }, 'is gone'],
      ['!approve', 'deny', { kind: 'approval' }, 'leave the folder'],
      ['!secret:sudo', 'pa$$', { kind: 'sudo', question: 'Password' }, 'Thank you'],
      ['!secret', '', { kind: 'secret', variable: 'WEATHER_API_KEY' }, 'go on without'],
    ] as const) {
      // Otherwise the wait below would find the request of the round before, which has been
      // answered already.
      events = [];
      const asking = send(word);
      const request = await first('chat-clarify-request');
      expect(request).toMatchObject(asked);
      await everywhere['clarify-respond']({ requestId: (request as { requestId: string }).requestId, answer });
      expect((await asking).response).toContain(reply);
    }

    events = [];
    const both = send('!approve:two');
    // Both questions must be waiting before either is answered, which shows that an answer is
    // matched by request id and not by order.
    await expect.poll(() => heard('chat-clarify-request')).toHaveLength(2);
    for (const { requestId } of heard('chat-clarify-request') as { requestId: string }[]) {
      expect(await everywhere['clarify-respond']({ requestId, answer: 'once' })).toBe(true);
    }
    expect((await both).response).toContain('All is pushed.');

    events = [];
    const slow = send('!slow:50');
    await first('chat-chunk');
    const steered = await everywhere['redirect-chat']({ runId: 'r', text: 'Shorter' });
    // A turn can be redirected only if its handle offers that, and here only the private server's
    // does.
    expect(steered).toBe(source === 'desktop' ? 'redirected' : 'unsupported');
    // The run id fits but the turn id doesn't, so the turn is left running for the next line to
    // stop.
    expect(await everywhere['abort-chat'].fromPage(from, 'r', 'another turn')).toBe(false);
    expect(await everywhere['abort-chat'].fromPage(from, 'r', 't')).toBe(true);
    // A stopped turn resolves instead of rejecting, and its last event is an ordinary end.
    await slow;
    expect(events.at(-1)?.[0]).toBe('chat-done');
  },
);

test('a turn that is stopped while the gateway starts ends at once, and never runs', async () => {
  vi.stubEnv('OSTREL_STANDIN', 'delay=0.5');
  const sending = send('!tool');
  // The run is registered before the first wait of the send, so a stop in the same tick already
  // finds it. Without a turn id this is a plain abort, not a stop for a close.
  everywhere['abort-chat'].fromPage(from, 'r', undefined);
  expect(await sending).toEqual({ response: '', sessionId: '', unsent: true });
  expect(recordedGatewayPid('default')).toBeUndefined();
  // With a gateway up and a later prompt stored, a first prompt that had slipped through would
  // show up beside it.
  await startGatewayDetailed();
  await send('!think');
  expect(stored()).toEqual(['!think']);
});

test('a new chat that is stopped before the engine’s first word still learns its name, and only then ends there', async () => {
  // Hands the open response to the test, which thereby decides when the engine says its first
  // word.
  const asked = Promise.withResolvers<ServerResponse>();
  await using server = createServer(({ url }, answer) => url?.endsWith('/completions') && asked.resolve(answer));
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const remoteUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  changeDesktopConfig(() => ({ connectionMode: 'remote', remoteUrl }));
  const sending = send('Hello');
  const answer = await asked.promise;
  everywhere['abort-chat'].fromPage(from, 'r', undefined);
  // Listens before anything is written, as the close may follow the first event at once.
  const closed = once(answer, 'close');
  answer.writeHead(200).write('event: session\ndata: {"session_id":"s"}\n\n');
  expect(await sending).toEqual({ response: '', sessionId: 's' });
  await closed;
  // Disposing of the server waits for its connections, so one left open would hold up the end of
  // the test.
  server.closeAllConnections();
  changeDesktopConfig(() => ({ connectionMode: 'local' }));
});

test('an engine elsewhere is asked through the proxy on this road, too', async () => {
  await using proxy = createServer((_, answer) =>
    answer.end('data: {"choices":[{"delta":{"content":"Hi"}}]}\n\ndata: [DONE]\n\n'),
  );
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  const configFile = join(enginePaths.OSTREL_HOME, 'config.yaml');
  writeFileSync(configFile, `network: {http_proxy: "http://127.0.0.1:${(proxy.address() as AddressInfo).port}"}\n`);
  // Names under .invalid never resolve, so an answer can only have come through the proxy.
  changeDesktopConfig(() => ({ connectionMode: 'remote', remoteUrl: 'http://engine.invalid' }));
  await followProxy();
  expect([await isApiServerReady(), (await send('Hello')).response]).toEqual([true, 'Hi']);
  changeDesktopConfig(() => ({ connectionMode: 'local' }));
  rmSync(configFile);
  // Has to follow the removal of the file, so that the proxy is dropped for the tests after this
  // one.
  await followProxy();
});

test('a gateway that dies during the answer is told of and brought back; the prompt is not sent again', async () => {
  const sending = send('!slow:50');
  // With a chunk received, the engine has surely taken the prompt, so the failure must reach the
  // caller instead of leading to a second send.
  await first('chat-chunk');
  process.kill(Number(recordedGatewayPid('default')), 'SIGKILL');
  await expect(sending).rejects.toThrow('API request failed:');
  await send('!think');
  expect(stored()).toEqual(['!slow:50', '!think']);
});

// The last column counts the first send too. Refused: it never arrived, so it goes again though
// the gateway is the same, which makes 2. Reset with the same process: it may still be at work, so
// 1. Reset with a new process: the old one can't finish it, so 2. Accepted: the failure is thrown
// on whatever became of the gateway, so 1.
test.each([
  ['refused', 'connect ECONNREFUSED', { accepted: false, dies: false }, 2],
  ['reset by a gateway that lives on', 'read ECONNRESET', { accepted: false, dies: false }, 1],
  ['reset by a gateway that died', 'read ECONNRESET', { accepted: false, dies: true }, 2],
  ['reset after the engine took it', 'read ECONNRESET', { accepted: true, dies: true }, 1],
])('a connection that is %s', async (_, reason, { accepted, dies }, attempts) => {
  // Recovery compares the process id from before the send with the one after, so a gateway must be
  // on record first.
  await startGatewayDetailed();
  const transport = vi.fn(async () => {
    // Only the first attempt kills the gateway. The second meets the one that was brought back and
    // fails for the same reason, so each row ends in a rejection.
    if (dies && transport.mock.calls.length === 1) await endProcessesIn(folder);
    throw Object.assign(new TurnFailure(`API request failed: ${reason}`), { accepted });
  });
  const turn = { profile: 'default', signal: new AbortController().signal } as Turn;
  const callbacks = { onHandle() {} } as unknown as ChatStreamCallbacks;
  await expect(sendWithLocalRecovery(transport, turn, callbacks)).rejects.toThrow(reason);
  expect(transport).toHaveBeenCalledTimes(attempts);
});

test('what a gateway refused hasn’t left: stopped while that is brought back, it returns to the field', async () => {
  const stopping = new AbortController();
  const refuse: Transport = async (_, { onHandle }) => {
    onHandle({ stopForClose: async () => true });
    // Fires after the failure below has been caught, so the stop falls into the wait for the
    // gateway. An earlier stop would end in the check at the top of the catch and never reach that
    // wait.
    setImmediate(() => stopping.abort());
    throw Object.assign(new TurnFailure('API request failed: connect ECONNREFUSED'), { accepted: false });
  };
  const sendMessage: Transport = (turn, callbacks) => sendWithLocalRecovery(refuse, turn, callbacks);
  const run = { from, stopping, sameRoot: () => true, sameEngine: () => true, isRegistered: () => false } as ChatRun;
  const parts = { sendMessage } as RunParts;
  expect(await carryRun(run, { profile: 'default' } as Turn, parts)).toMatchObject({ unsent: true });
});

test('with strangers on all ports the command line carries the turn, and they see neither key nor prompt', async () => {
  const seen: string[] = [];
  vi.stubEnv('OSTREL_DESKTOP_PORT_RANGE_END', '1');
  // Each stranger notes the path and the authorization header of whatever it is asked, and answers
  // with an empty success.
  const strangers = [ports.first, ports.first + 1].map((port) =>
    createServer(({ url, headers }, answer) => answer.end(void seen.push(`${url} ${headers.authorization}`))).listen(
      port,
      '127.0.0.1',
    ),
  );
  await Promise.all(strangers.map((stranger) => once(stranger, 'listening')));
  try {
    expect((await send('!tool', { files: [note] })).response).toContain('two lines');
    expect(sendMessageViaCli).toHaveBeenCalledOnce();
    await expectListed();
    // The text "undefined" stands for a header that wasn't sent: the strangers saw health checks
    // without a key, and no prompt.
    expect(new Set(seen)).toEqual(new Set(['/health undefined']));

    events = [];
    const slow = send('!slow:50');
    await first('chat-chunk');
    runs.abortAll();
    await slow;
    // The turn can end a little before its process does, hence the polling.
    await expect.poll(() => engineProcessesIn(folder)).toEqual([]);
  } finally {
    for (const stranger of strangers) stranger.close();
  }
});

test('another model than the profile’s runs on the command line, which takes no pictures', async () => {
  const route = { provider: 'custom', model: 'other', baseUrl: 'http://127.0.0.1:1/v1' };
  await send('!think', { route });
  expect(sendMessageViaCli).toHaveBeenCalledOnce();
  expect(stored('SELECT model FROM sessions')).toEqual(['other']);
  const picture: ChatAttachment = { ...note, kind: 'image', dataUrl: 'data:,' };
  await expect(send('', { route, files: [picture] })).rejects.toThrow('attachments-require-dashboard');
  // A text of blanks adds no part of its own, so the picture stands alone.
  expect(buildUserContent(' ', [picture])).toEqual([{ type: 'image_url', image_url: { url: 'data:,' } }]);
});

test('events are whole, however the stream is cut', async () => {
  // Spreading the string makes each character a chunk, so the cuts fall even between a carriage
  // return and its line feed.
  const stream = ReadableStream.from([
    ...': hello\r\n\r\nevent: tool\r\ndata: a\r\ndata:b\r\n\r\ndata: c\n\ndata: half',
  ]);
  // The comment line yields nothing, two data lines are joined by a line break with or without the
  // space after the colon, and a name doesn't carry over to the next event. The last piece has no
  // blank line after it and is dropped.
  expect(await Array.fromAsync(serverEvents(stream))).toEqual([
    { name: 'tool', data: 'a\nb' },
    { name: '', data: 'c' },
  ]);
});
