import type { IdentityApiResult } from '../../../shared/account.ts';
import { fieldsOf, isRecord, jsonOf } from '../../../shared/record.ts';
import { readAtMost } from '../../network/index.ts';
import { isIdentityUrl } from './authority.ts';

/** Far above a year's bills or the largest catalog. */
const LARGEST_REPLY = 8 << 20;

export interface ServiceRequest {
  method?: 'GET' | 'POST' | 'DELETE';
  body?: object;
  headers?: Record<string, string>;
  timeoutMs?: number;
  /** Begins the log line of a failure; without it a failure is not logged. */
  logTag?: string;
  /** Reads single values of the reply otherwise than JSON does. */
  revive?: Parameters<typeof jsonOf>[1];
}

/** For `revive`: these fields as texts. A long number would be rounded, and then names somebody else's. */
export const exactly =
  (...names: string[]): ServiceRequest['revive'] =>
  (key, value, { source }) =>
    typeof value === 'number' && names.includes(key) ? (Number.isSafeInteger(value) ? String(value) : source) : value;

export const bearer = (token: string) => ({ authorization: `Bearer ${token}` });

/** What a server in front of the service says, or its own framework in trouble. It ends nobody's login. */
const WORDS_BETWEEN = ['Unauthorized', 'Forbidden'];

/** The service names each of its reasons in one word. */
const isCode = (error: unknown): error is string =>
  typeof error === 'string' && /^[\w-]+$/.test(error) && !WORDS_BETWEEN.includes(error);

/** One JSON request to the maker's service, never repeated. Never rejects: without an answer the error is "network". */
export async function requestJson(base: string, path: string, request: ServiceRequest): Promise<IdentityApiResult> {
  if (!isIdentityUrl(base)) return { ok: false, status: 0, error: 'identity-config-invalid' };
  const { method, body, headers, timeoutMs = 10_000, logTag, revive } = request;
  try {
    const response = await fetch(base + path, {
      method,
      headers,
      body: body && JSON.stringify(body),
      redirect: 'error', // it would carry the code to an address that nobody checked
      signal: AbortSignal.timeout(timeoutMs),
    });
    const { ok, status } = response;
    const reply = await readAtMost(response, LARGEST_REPLY);
    if (!reply) throw new Error('too large a reply', { cause: { code: 'reply-too-large' } });
    const data = fieldsOf(jsonOf(new TextDecoder().decode(reply), revive));
    return { ok, status, data, ...(!ok && isCode(data.error) && { error: data.error }) };
  } catch (error) {
    if (logTag) console.error(`${logTag} request failed:`, path, kindOf(error));
    return { ok: false, status: 0, error: 'network' };
  }
}

/** Not the message: that of a refused header quotes the token. */
function kindOf(error: unknown): string {
  const { name, cause } = error as Error;
  return isRecord(cause) && typeof cause.code === 'string' ? cause.code : name;
}
