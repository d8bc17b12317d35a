import { once } from 'node:events';
import { type IncomingMessage, request as openHttp } from 'node:http';
import { request as openHttps } from 'node:https';
import { agentFor, noteAnswer, silentProxy } from '../../network/index.ts';
import { RemoteError } from '../failure.ts';

/** A long conversation with its pictures fits; a server that never stops talking doesn't. */
const MAX_REPLY_BYTES = 128 << 20;

interface Exchange {
  url: URL;
  /** What failures call its machine. */
  host?: string;
  method: string;
  headers: Record<string, string | number>;
  body?: string;
  /** How long the line may stay silent. */
  timeoutMs: number;
  signal?: AbortSignal;
  /** It changes nothing, so it may be sent twice. */
  repeatable: boolean;
  maxBytes?: number;
}

export interface Reply {
  status: number;
  statusMessage: string;
  text: string;
}

/**
 * One request and its whole reply; redirects aren't followed. A kept connection may have been closed at the far end:
 * a read is then sent again, and a write never takes one, since nobody could say whether it had arrived.
 */
export async function exchange(asked: Exchange): Promise<Reply> {
  const {
    url,
    host = url.host,
    method,
    headers,
    body,
    timeoutMs,
    signal,
    repeatable,
    maxBytes = MAX_REPLY_BYTES,
  } = asked;
  const open = url.protocol === 'https:' ? openHttps : openHttp;
  const agent = agentFor(url, { kept: repeatable });
  const request = open(url, { method, headers, signal, timeout: timeoutMs, agent });
  let timedOut = false;
  let answer: IncomingMessage | undefined;
  request.on('timeout', () => {
    timedOut = true;
    request.destroy();
  });
  request.on('error', () => {}); // Whichever of the two waits below is under way hears of it.
  // Nobody asked for another protocol. Unheard, such an answer would end the request without any event.
  request.on('upgrade', (_answer, socket) => {
    socket.destroy();
    request.emit('error', new RemoteError('not-an-engine', { host }));
  });
  try {
    [answer] = (await once(request.end(body), 'response')) as [IncomingMessage];
    const text = await readText(answer, maxBytes);
    noteAnswer(agent);
    return { status: answer.statusCode ?? 500, statusMessage: answer.statusMessage ?? '', text };
  } catch (error) {
    signal?.throwIfAborted();
    if (error instanceof RemoteError) throw error;
    if (timedOut) throw new RemoteError('timeout', { ms: timeoutMs });
    if (request.reusedSocket && !answer) return exchange(asked);
    const { code, message } = error as NodeJS.ErrnoException;
    if (code?.startsWith('HPE_')) throw new RemoteError('not-an-engine', { host });
    const proxy = silentProxy(url, error as { port?: number });
    if (proxy) throw new RemoteError('unreachable', { host, proxy }, 'proxySilent');
    throw new RemoteError('unreachable', { host, reason: code ?? message });
  }
}

async function readText(answer: IncomingMessage, maxBytes: number): Promise<string> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of answer as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > maxBytes) throw new RemoteError('too-large');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString('utf8');
}
