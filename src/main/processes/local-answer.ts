import { AnswerRefusedError } from './work-question.ts';

const TIME_LIMIT_MS = 2000;
const LARGEST_ANSWER = 65_536;

export type Fetch = typeof fetch;

/** The address of a server on this machine with nothing behind its port; throws for every other address. */
export function loopbackOrigin(baseUrl: string): string {
  const url = new URL(baseUrl);
  const { protocol, hostname, username, password, pathname, search, hash } = url;
  // The parser drops a lone "?" or "#".
  const plain = !username && !password && pathname === '/' && !search && !hash && !/[?#]/.test(baseUrl);
  if (protocol !== 'http:' || hostname !== '127.0.0.1' || !plain) throw new Error('not a local engine');
  return url.origin;
}

/** A small JSON answer; rejects for a slow or large one, for a redirect, and for a status that isn't `accepted`. */
export async function readSmallJson(
  fetchAnswer: Fetch,
  url: string,
  headers: Record<string, string>,
  accepted: (status: number) => boolean,
): Promise<unknown> {
  const answer = await fetchAnswer(url, { headers, redirect: 'error', signal: AbortSignal.timeout(TIME_LIMIT_MS) });
  if (!accepted(answer.status) || !answer.body) {
    await answer.body?.cancel();
    throw new ([401, 403].includes(answer.status) ? AnswerRefusedError : Error)('not the expected answer');
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  // Leaving the loop early lets go of the body.
  for await (const chunk of answer.body) {
    size += chunk.length;
    if (size > LARGEST_ANSWER) throw new Error('too large an answer');
    chunks.push(chunk);
  }
  return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(Buffer.concat(chunks)));
}

/** A member of a record; undefined when there is no record. */
export const field = (value: unknown, name: string): unknown =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>)[name] : undefined;

/** The counts of work; throws unless each is a whole number from 0 on. */
export function readCounts(values: unknown[]): number[] {
  const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;
  if (!values.every(isCount)) throw new Error('a count that is none');
  return values;
}
