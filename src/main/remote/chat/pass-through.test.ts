/*
 * Tests the passage between page and engine over real sockets. `scriptedEngine` plays the far
 * side, and `upgrade` or a `WebSocket` plays the page. `arrived` records each upgrade that reaches
 * the engine, which lets a test prove that a refused one never got there.
 */
import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import type { Duplex } from 'node:stream';
import { expect, onTestFinished, test } from 'vitest';
import { KEY, scriptedEngine } from '../server.fixture.ts';
import { createPassThrough } from './pass-through.ts';
import { farDashboardStatus } from './probe.ts';

async function setUp() {
  const { server, config } = await scriptedEngine(() => ({ sessions: [] }));
  const arrived: { request: IncomingMessage; socket: Duplex }[] = [];
  server.on('upgrade', (request, socket) => {
    arrived.push({ request, socket });
    // `yes` is no valid proof of the handshake. `upgrade` doesn't check it, and for a kept socket
    // `join` computes the right one.
    socket.write('HTTP/1.1 101 Yes\r\nConnection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Accept: yes\r\n\r\n');
    socket.pipe(socket);
  });
  const passThrough = createPassThrough();
  onTestFinished(passThrough.closeAll);
  const far = { baseUrl: config.remoteUrl, key: KEY };
  return { passThrough, config, far, arrived, near: await passThrough.open(far) };
}

/** The socket, or the status of the refusal. */
function upgrade(wsUrl: string): Promise<Duplex | number | undefined> {
  const headers = { Connection: 'Upgrade', Upgrade: 'websocket', Origin: 'https://page', 'Sec-WebSocket-Key': 'k' };
  // Only the first `ws` is replaced, so the path `/api/ws` stays as it is.
  const asking = request(wsUrl.replace('ws', 'http'), { headers, agent: false }).end();
  return new Promise((resolve) => {
    // Without `resume` nothing would read the socket, and its end might go unnoticed.
    asking
      .on('upgrade', (_, socket) => resolve(socket.resume()))
      .on('response', ({ statusCode }) => resolve(statusCode));
  });
}

test('the page’s token becomes the key, and the end of the far side is the page’s too', async () => {
  const { passThrough, far, near, arrived } = await setUp();
  expect(JSON.stringify(near)).not.toContain(KEY);
  // An open passage isn't in use until the engine has accepted a socket.
  expect(passThrough.isInUse(far)).toBe(false);
  const page = (await upgrade(near.wsUrl)) as Duplex;
  expect(passThrough.isInUse(far)).toBe(true);
  page.write('hello');
  expect(String(await once(page, 'data'))).toBe('hello');
  expect(arrived[0]?.request.url).toBe(`/api/ws?token=${KEY}`);
  expect(arrived[0]?.request.headers).toMatchObject({ 'sec-websocket-key': 'k' });
  expect(arrived[0]?.request.headers.origin).toBeUndefined();
  arrived[0]?.socket.destroy();
  await once(page, 'close');
  await expect.poll(() => passThrough.isInUse(far)).toBe(false);
});

test('a token is one engine’s, for as long as that stays the engine', async () => {
  const { passThrough, near, far, arrived } = await setUp();
  expect(await passThrough.open(far)).toEqual(near);
  expect(await upgrade(near.wsUrl.replace(near.token, 'guess'))).toBe(403);
  // Another address makes another passage with its own token. Nobody is expected at port 1, so the
  // connection fails and the page gets 502.
  expect(await upgrade((await passThrough.open({ ...far, baseUrl: 'http://127.0.0.1:1' })).wsUrl)).toBe(502);
  expect(arrived).toEqual([]);

  const page = (await upgrade(near.wsUrl)) as Duplex;
  passThrough.closeAll();
  await once(page, 'close');
  // The local server goes on listening after `closeAll`, so the old token gets a 403 and not a
  // refused connection.
  expect(await upgrade(near.wsUrl)).toBe(403);
});

test('while a forwarding is lost, whoever listens at its port gets no key', async () => {
  const { passThrough, far, arrived } = await setUp();
  // The passage and token stay the same, but `leadsThere` is replaced, and it is asked before any
  // connection is made.
  const { wsUrl } = await passThrough.open({ ...far, leadsThere: () => false });
  expect([await upgrade(wsUrl), arrived]).toEqual([502, []]);
});

test('the socket that has proved the engine is the next chat’s, and no other one’s', async () => {
  const { passThrough, config, arrived } = await setUp();
  const status = await farDashboardStatus(passThrough, { config, mode: 'remote', current: () => true });
  // A whole text frame: 0x81 marks a final text message, 0x05 its length, then the five letters.
  // It is sent before a page has asked, so it must wait in the kept socket.
  arrived[0]?.socket.write(Buffer.from('\x81\x05early', 'latin1'));
  const sockets = [new WebSocket(status.connection?.wsUrl ?? ''), new WebSocket(status.connection?.wsUrl ?? '')];
  const [first] = (await once(sockets[0] as WebSocket, 'message')) as [MessageEvent];
  expect(first.data).toBe('early');
  // The first page took over the kept socket, so only the second one caused a new upgrade.
  await expect.poll(() => arrived.length).toBe(2);
});
