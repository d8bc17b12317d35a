import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, request as openHttp, type Server } from 'node:http';
import { request as openHttps } from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import { networkInterfaces } from 'node:os';
import type { Duplex } from 'node:stream';
import { type AcceptedSocket, dashboardWsUrl, WINDOW_EXTENSIONS } from '../../dashboard/index.ts';
import { agentFor } from '../../network/index.ts';

const HANDSHAKE_MS = 15_000;
/** A line that was cut without a word is noticed by TCP's own probes, which begin after this silence. */
const PROBE_AFTER_MS = 5000;
/** In another network this computer has another address, and nothing comes to the old one any more. */
const ADDRESS_CHECK_MS = 2000;
/** The page asks for its socket as soon as it has heard where. */
const KEPT_MS = 3000;
/** The protocol's own, by which a server shows that it has read the page's key. */
const HANDSHAKE_MARK = '258EAFA5-E914-47DA-95CA-C5AB0DC85B11';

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
  /** One that the engine has accepted before any page asked. */
  kept?: AcceptedSocket | undefined;
}

export type PassThrough = ReturnType<typeof createPassThrough>;

/**
 * Leads the page's chat to an engine on another machine. The page may not open a plain WebSocket to anything but this
 * machine, and must not know the key: it gets a loopback address with a token, and the key is put in here.
 */
export function createPassThrough() {
  const passages = new Map<string, Passage>();
  let listening: Promise<Server> | undefined;

  function passageTo({ baseUrl, key }: FarSocket): Passage {
    const name = JSON.stringify([baseUrl, key]);
    const token = randomBytes(24).toString('hex');
    const passage = passages.get(name) ?? { baseUrl, key, token, sockets: new Set(), accepted: new Set() };
    passages.set(name, passage);
    return passage;
  }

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
    async open(far: FarSocket): Promise<NearSocket> {
      const passage = Object.assign(passageTo(far), { leadsThere: far.leadsThere });
      listening ??= listen().catch((error) => {
        listening = undefined;
        throw error;
      });
      const near = `http://127.0.0.1:${((await listening).address() as AddressInfo).port}`;
      return { baseUrl: near, wsUrl: dashboardWsUrl(near, passage.token), token: passage.token };
    },

    /** The next page gets this socket, if it comes soon. Far away, another one costs as much as the message itself. */
    keep(far: FarSocket, accepted: AcceptedSocket): void {
      const passage = passageTo(far);
      passage.kept?.socket.destroy();
      passage.kept = accepted;
      const drop = () => {
        if (passage.kept !== accepted) return;
        passage.kept = undefined;
        accepted.socket.destroy();
      };
      setTimeout(drop, KEPT_MS).unref();
      accepted.socket.on('error', () => {}).on('close', drop);
    },

    /** Whether a chat is connected to this engine with this key. */
    isInUse: ({ baseUrl, key }: FarSocket): boolean =>
      (passages.get(JSON.stringify([baseUrl, key]))?.accepted.size ?? 0) > 0,

    /** Ends every chat that passes here, and no token that was given out counts any more. */
    closeAll(): void {
      for (const { sockets, kept } of passages.values()) {
        for (const socket of sockets) socket.destroy();
        kept?.socket.destroy();
      }
      passages.clear();
    },
  };
}

function join(passage: Passage, request: IncomingMessage, page: Duplex, head: Buffer): void {
  const { baseUrl, key, sockets, accepted, kept } = passage;
  sockets.add(page);
  page.on('close', () => {
    sockets.delete(page);
    accepted.delete(page);
  });
  if (kept && request.headers['sec-websocket-extensions'] === WINDOW_EXTENSIONS) {
    passage.kept = undefined;
    const proof = createHash('sha1').update(`${request.headers['sec-websocket-key']}${HANDSHAKE_MARK}`);
    kept.answer.headers['sec-websocket-accept'] = proof.digest('base64');
    return void carry(passage, page, head, kept);
  }
  const url = dashboardWsUrl(baseUrl, key).replace(/^ws/, 'http');
  // The handshake only: the page's origin and cookies are nothing to the engine.
  const handshake = Object.entries(request.headers).filter(([name]) => name.startsWith('sec-websocket-'));
  const headers = { ...Object.fromEntries(handshake), Connection: 'Upgrade', Upgrade: 'websocket' };
  const open = url.startsWith('https:') ? openHttps : openHttp;
  const asking = open(url, { headers, agent: agentFor(new URL(url)), timeout: HANDSHAKE_MS }).end();
  page.on('close', () => asking.destroy());
  asking.on('timeout', () => asking.destroy());
  asking.on('error', () => refuse(page, 502));
  asking.on('response', (answer) => refuse(page, answer.statusCode ?? 502));
  asking.on('upgrade', (answer, socket: Socket, first) => carry(passage, page, head, { answer, socket, first }));
}

function carry({ accepted }: Passage, page: Duplex, head: Buffer, { answer, socket: engine, first }: AcceptedSocket) {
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
