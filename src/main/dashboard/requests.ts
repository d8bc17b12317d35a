import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { type IncomingMessage, request as openHttp, type RequestOptions } from 'node:http';
import { request as openHttps } from 'node:https';
import type { Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import type { DashboardConnection } from '../../shared/dashboard/status.ts';
import { agentFor } from '../network/index.ts';

/** What the window's own WebSockets ask for. */
export const WINDOW_EXTENSIONS = 'permessage-deflate; client_max_window_bits';

/** The address of the chat's WebSocket. It holds the token, so it is never logged. */
export function dashboardWsUrl(baseUrl: string, token: string): string {
  const url = new URL('/api/ws', baseUrl);
  url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:';
  url.search = new URLSearchParams({ token }).toString();
  return url.href;
}

/** The parsed body of a successful answer; rejects for every other outcome. */
export async function requestJson(url: string, token: string, timeoutMs = 5000): Promise<unknown> {
  const signal = AbortSignal.timeout(timeoutMs);
  const request = open(url, { headers: { 'X-Ostrel-Session-Token': token }, signal }).end();
  const [answer] = (await once(request, 'response')) as [IncomingMessage];
  const body = await text(answer);
  if (answer.statusCode !== 200) throw new Error(`Quorvel dashboard answered with status ${answer.statusCode}`);
  return JSON.parse(body);
}

/** A WebSocket that a server has accepted, and of which nothing has been read. */
export interface AcceptedSocket {
  answer: IncomingMessage;
  socket: Socket;
  first: Buffer;
}

/** Resolves when the chat's WebSocket would be accepted. It is closed, unless `take` keeps it. */
export async function probeDashboardWebSocket(
  { wsUrl }: Pick<DashboardConnection, 'wsUrl'>,
  timeoutMs = 2000,
  take = ({ socket }: AcceptedSocket): void => void socket.destroy(),
): Promise<void> {
  const headers = {
    Connection: 'Upgrade',
    Upgrade: 'websocket',
    'Sec-WebSocket-Key': randomBytes(16).toString('base64'),
    'Sec-WebSocket-Version': '13',
    'Sec-WebSocket-Extensions': WINDOW_EXTENSIONS,
  };
  const request = open(wsUrl.replace(/^ws/, 'http'), { headers }).end();
  const tooLate = `Timed out connecting to Quorvel dashboard chat WebSocket after ${timeoutMs}ms`;
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const timer = setTimeout(() => reject(new Error(tooLate)), timeoutMs);
  request.on('error', reject);
  request.on('response', (answer) => refusal(answer).then(reject, reject));
  request.on('upgrade', (answer, socket: Socket, first) => {
    take({ answer, socket, first });
    resolve();
  });
  try {
    await promise;
  } finally {
    clearTimeout(timer);
    request.destroy();
  }
}

async function refusal(answer: IncomingMessage): Promise<Error> {
  const reason = (await text(answer)).trim().slice(0, 160);
  const detail = reason && `: ${reason}`;
  const { statusCode } = answer;
  return Object.assign(new Error(`Quorvel dashboard chat WebSocket is unavailable (${statusCode}${detail})`), {
    statusCode,
  });
}

/** Node's own agents know few of the exceptions from a proxy, which would then read the token. */
const open = (url: string, options: RequestOptions) =>
  (url.startsWith('https:') ? openHttps : openHttp)(url, { ...options, agent: agentFor(new URL(url)) });
