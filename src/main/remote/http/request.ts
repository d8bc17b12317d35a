import { fieldsOf, isRecord } from '../../../shared/record.ts';
import { parseJson } from '../../shared-files/index.ts';
import { RemoteError, RemoteRequestError, saysEngineIsAway, saysUnknownProfile } from '../failure.ts';
import { hostOf, namedProfile, type RemoteRequestConfig, remoteRestApiUrl } from './address.ts';
import { exchange, type Reply } from './exchange.ts';
import { firstText } from './values.ts';

const QUOTED_CHARS = 200;

export interface RemoteRequestOptions {
  method?: 'GET' | 'POST' | 'PATCH' | 'PUT' | 'DELETE';
  body?: unknown;
  signal?: AbortSignal;
  timeoutMs?: number;
  /** For a request that changes nothing although it isn't a GET. */
  onlyReads?: boolean;
}

/**
 * The one way in which the main process asks an engine on another machine: the parsed reply, null for an empty one.
 * Fails with a `RemoteError`, which never holds the key, or with the reason of `signal`.
 */
export async function remoteRequestJson(
  config: RemoteRequestConfig,
  path: string,
  { method = 'GET', body, signal, timeoutMs = 15_000, onlyReads = method === 'GET' }: RemoteRequestOptions = {},
): Promise<unknown> {
  const key = config.apiKey.trim();
  if (!key) throw new RemoteError('key-missing');
  // No header can carry such a key, so no engine has it.
  if (/[^\x20-\x7e\xa0-\xff]/.test(key)) throw new RemoteRequestError('key-refused', { statusCode: 401 });
  const [url, host] = [remoteRestApiUrl(config, path), hostOf(config)];
  const text = body === undefined ? undefined : JSON.stringify(body);
  const headers = {
    'Content-Type': 'application/json',
    Authorization: `Bearer ${key}`,
    ...(text !== undefined && { 'Content-Length': Buffer.byteLength(text) }),
  };
  const reply = await exchange({ url, host, method, headers, body: text, timeoutMs, signal, repeatable: onlyReads });
  if (reply.status < 200 || reply.status > 299) throw rejectionOf(reply, config);
  if (reply.text === '') return null;
  const value = parseJson(reply.text);
  if (value === undefined) throw new RemoteError('not-an-engine', { host });
  return value;
}

function rejectionOf({ status, statusMessage, text }: Reply, config: RemoteRequestConfig) {
  const body = parseJson(text);
  const { version, committed, error, detail } = fieldsOf(body);
  const isGenericNotFound = text.trim() === '404: Not Found' || detail === 'Not Found';
  const rejection = {
    statusCode: status,
    rejectionCode: version === 1 && committed === false ? firstText(fieldsOf(error).code) : undefined,
    routeAbsent: status === 405 || (status === 404 && isGenericNotFound),
  };
  if (status === 401 || status === 403) return new RemoteRequestError('key-refused', rejection);
  if (status >= 300 && status < 400) return new RemoteRequestError('redirected', rejection, { host: hostOf(config) });

  const said = firstText(detail, fieldsOf(error).message, error) ?? text;
  const profile = namedProfile(config);
  if (profile && saysUnknownProfile(said)) {
    return new RemoteRequestError('unknown-profile', rejection, { profile });
  }
  // Some servers repeat the request in their error page.
  const quoted = said.replaceAll(config.apiKey.trim(), '***').replace(/\s+/g, ' ').trim().slice(0, QUOTED_CHARS);
  const refusal = { text: quoted || statusMessage };
  if (!saysEngineIsAway(status) || rejection.rejectionCode)
    return new RemoteRequestError('rejected', rejection, refusal);
  if (isRecord(body)) return new RemoteRequestError('unreachable', rejection, refusal, 'failures.rejected');
  return new RemoteRequestError('unreachable', rejection, { host: hostOf(config), reason: status });
}

export const notAnEngine = (config: RemoteRequestConfig): RemoteError =>
  new RemoteError('not-an-engine', { host: hostOf(config) });
