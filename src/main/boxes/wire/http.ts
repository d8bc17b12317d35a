import { Agent, type IncomingMessage, request } from 'node:http';
import { isIPv4 } from 'node:net';
import { check } from './fields.ts';
import { BOX_HTTP_PORT } from './protocol.ts';

export const HELLO_PATH = '/api/v1/hello';
const JSON_TIMEOUT_MS = 10_000;
const MAX_JSON_BYTES = 1024 * 1024;

/** Never the global agent, which may lead through a company's proxy: that would read the secrets. */
const direct = new Agent({ keepAlive: false });

export interface BoxRequest {
  /** Dotted IPv4: a box is never addressed by name. */
  address: string;
  path: string;
  deviceId?: string;
  /** Ends the request, also while its body is read. */
  signal: AbortSignal;
  /** JSON text; makes it a POST. */
  body?: string;
}

/** The reply with its body unread, whatever its status: read it, or `destroy` it. No redirect is followed. */
export function askBox({ address, path, deviceId, signal, body }: BoxRequest): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    check(isIPv4(address), 'box-address-invalid');
    const headers = {
      ...(deviceId && { 'X-Quorvel-Device': deviceId }),
      ...(body !== undefined && { 'Content-Type': 'application/json' }),
    };
    const method = body === undefined ? 'GET' : 'POST';
    request({ host: address, port: BOX_HTTP_PORT, path, method, headers, signal, agent: direct }, resolve)
      .on('error', reject)
      .on('close', () => reject(new Error('box-unreachable')))
      .end(body);
  });
}

export const isSuccess = ({ statusCode = 0 }: IncomingMessage) => statusCode >= 200 && statusCode < 300;

/**
 * The JSON of a successful reply, which is closed afterwards. Throws "box-unreachable" for another status,
 * "manifest-invalid" past the limit or once the caller isn't current, and a `SyntaxError` for a body that isn't JSON.
 */
export async function readJsonReply(
  reply: IncomingMessage,
  { limit = MAX_JSON_BYTES, current = (): boolean => true } = {},
): Promise<unknown> {
  try {
    check(isSuccess(reply) && reply.statusCode !== 204, 'box-unreachable');
    const chunks: Buffer[] = [];
    let received = 0;
    for await (const chunk of reply) {
      received += chunk.length;
      check(received <= limit && current(), 'manifest-invalid');
      chunks.push(chunk);
    }
    return JSON.parse(new TextDecoder().decode(Buffer.concat(chunks)));
  } finally {
    reply.destroy();
  }
}

/** One message of a box, within ten seconds. It is not validated yet. */
export async function fetchBoxJson(asked: BoxRequest, current?: () => boolean): Promise<unknown> {
  return withTimeLimit(asked.signal, JSON_TIMEOUT_MS, async (signal) =>
    readJsonReply(await askBox({ ...asked, signal }), { current }),
  );
}

/** How long an archive may take that is worth waiting for: also the largest one over a poor line. */
export const downloadLimitMs = (bytes: number): number => 60_000 + bytes / 100;

/** The signal of `work` fires with the outer one, when the time is up, and at its end, so that nothing it began lives on. */
export async function withTimeLimit<T>(
  outer: AbortSignal | undefined,
  ms: number,
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const own = new AbortController();
  const timer = setTimeout(() => own.abort(), ms);
  try {
    return await work(outer ? AbortSignal.any([outer, own.signal]) : own.signal);
  } finally {
    clearTimeout(timer);
    own.abort();
  }
}
