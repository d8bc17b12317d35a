import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, request as openHttp, type Server } from 'node:http';
import { request as openHttps } from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import { networkInterfaces } from 'node:os';
import type { Duplex } from 'node:stream';
import { dashboardWsUrl } from '../../dashboard/index.ts';
import { agentFor } from '../../network/index.ts';

const HANDSHAKE_MS = 15_000;
/** A line that was cut without a word is noticed by TCP's own probes, which begin after this silence. */
const PROBE_AFTER_MS = 5000;
/** In another network this computer has another address, and nothing comes to the old one any more. */
const ADDRESS_CHECK_MS = 2000;

/** The engine's own server, and the key that it wants. */
export interface FarSocket {
  baseUrl: string;
  key: string;
  /** For an address on this machine that leads to the engine only at times. Else the key might go to a stranger. */
  leadsThere?(): boolean;
}

/** What the page gets in their place. */
interface NearSocket {
  baseUrl: string;
  wsUrl: string;
  token: string;
}

interface Passage extends FarSocket {
  token: string;
  sockets: Set<Duplex>;
  /** Those of the sockets that the engine has accepted. */
  accepted: Set<Duplex>;
}

export type PassThrough = ReturnType<typeof createPassThrough>;

/**
 * Leads the page's chat to an engine on another machine. The page may not open a plain WebSocket to anything but this
 * machine, and must not know the key: it gets a loopback address with a token, and the key is put in here.
 */
export function createPassThrough() {
  const passages = new Map<string, Passage>();
  let listening: Promise<Server> | undefined;

  async function listen(): Promise<Server> {
    const server = createServer((_request, response) => response.writeHead(404).end());
    server.on('upgrade', (request, page, head) => {
      page.on('error', () => {}); // Its "close" follows.
      const given = URL.parse(request.url ?? '', 'http://loopback')?.searchParams.get('token') ?? '';
      const passage = passages.values().find(({ token }) => isSameToken(token, given));
      if (!passage) refuse(page, 403);
      else if (passage.leadsThere?.() === false) refuse(page, 502);
      else join(passage, request, page, head);
    });
    await once(server.listen(0, '127.0.0.1').unref(), 'listening');
    return server;
  }

  return {
    /** The same address and token for the same engine and key: the page knows a server by them. */
    async open({ baseUrl, key, leadsThere }: FarSocket): Promise<NearSocket> {
      const name = JSON.stringify([baseUrl, key]);
      const passage = passages.get(name) ?? {
        baseUrl,
        key,
        token: randomBytes(24).toString('hex'),
        sockets: new Set(),
        accepted: new Set(),
      };
      passages.set(name, Object.assign(passage, { leadsThere }));
      listening ??= listen().catch((error) => {
        listening = undefined;
        throw error;
      });
      const near = `http://127.0.0.1:${((await listening).address() as AddressInfo).port}`;
      return { baseUrl: near, wsUrl: dashboardWsUrl(near, passage.token), token: passage.token };
    },

    /** Whether a chat is connected to this engine with this key. */
    isInUse: ({ baseUrl, key }: FarSocket): boolean =>
      (passages.get(JSON.stringify([baseUrl, key]))?.accepted.size ?? 0) > 0,

    /** Ends every chat that passes here, and no token that was given out counts any more. */
    closeAll(): void {
      for (const { sockets } of passages.values()) for (const socket of sockets) socket.destroy();
      passages.clear();
    },
  };
}

function join(
  { baseUrl, key, sockets, accepted }: Passage,
  request: IncomingMessage,
  page: Duplex,
  head: Buffer,
): void {
  const url = dashboardWsUrl(baseUrl, key).replace(/^ws/, 'http');
  // The handshake only: the page's origin and cookies are nothing to the engine.
  const handshake = Object.entries(request.headers).filter(([name]) => name.startsWith('sec-websocket-'));
  const headers = { ...Object.fromEntries(handshake), Connection: 'Upgrade', Upgrade: 'websocket' };
  const open = url.startsWith('https:') ? openHttps : openHttp;
  const asking = open(url, { headers, agent: agentFor(new URL(url)), timeout: HANDSHAKE_MS }).end();
  sockets.add(page);
  page.on('close', () => {
    sockets.delete(page);
    accepted.delete(page);
    asking.destroy();
  });
  asking.on('timeout', () => asking.destroy());
  asking.on('error', () => refuse(page, 502));
  asking.on('response', (answer) => refuse(page, answer.statusCode ?? 502));
  asking.on('upgrade', (answer, engine: Socket, first) => {
    engine.setTimeout(0).setNoDelay().setKeepAlive(true, PROBE_AFTER_MS);
    engine.on('error', () => {}); // Its "close" follows.
    engine.on('close', () => page.end(() => page.destroy()));
    leaveWithAddress(engine, page);
    page.on('close', () => engine.destroy());
    if (page.destroyed) return void engine.destroy();
    accepted.add(page);
    page.write(switchingProtocols(answer));
    page.write(first);
    engine.write(head);
    engine.pipe(page).pipe(engine);
  });
}

/**
 * Ends a connection whose own address has gone: before more is sent there, and else once it isn't just the moment in which
 * a network is joined again.
 */
function leaveWithAddress(engine: Socket, page: Duplex): void {
  const { localAddress = '' } = engine;
  const isGone = () =>
    !Object.values(networkInterfaces()).some((own) => own?.some((it) => localAddress.includes(it.address)));
  if (isGone()) return; // The system names it otherwise.
  let wasGone = false;
  const check = setInterval(() => {
    if (wasGone && isGone()) engine.destroy();
    wasGone = isGone();
  }, ADDRESS_CHECK_MS).unref();
  engine.on('close', () => clearInterval(check));
  page.on('data', () => void (isGone() && engine.destroy()));
}

function switchingProtocols({ headers }: IncomingMessage): string {
  const agreed = Object.entries(headers).filter(([name]) => name.startsWith('sec-websocket-'));
  const lines = ['Connection: Upgrade', 'Upgrade: websocket', ...agreed.map(([name, value]) => `${name}: ${value}`)];
  return `HTTP/1.1 101 Switching Protocols\r\n${lines.join('\r\n')}\r\n\r\n`;
}

function refuse(page: Duplex, status: number): void {
  page.end(`HTTP/1.1 ${status} Refused\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`, () => page.destroy());
}

function isSameToken(own: string, given: string): boolean {
  const [a, b] = [Buffer.from(own), Buffer.from(given)];
  return a.length === b.length && timingSafeEqual(a, b);
}
