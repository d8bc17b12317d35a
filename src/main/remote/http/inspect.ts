import type { RemoteFailureCode, RemoteFinding } from '../../../shared/engine/remote-failure.ts';
import { isRecord } from '../../../shared/record.ts';
import { parseJson } from '../../shared-files/index.ts';
import { probeRemoteDashboard } from '../chat/probe.ts';
import { RemoteError, RemoteRequestError, remoteText } from '../failure.ts';
import { type RemoteRequestConfig, remoteRestApiUrl, remoteRestService } from './address.ts';
import { exchange, type Reply } from './exchange.ts';
import { notAnEngine } from './request.ts';

/** At connecting these have words of their own, which say what will work. */
const OWN_WORDS = ['key-missing', 'key-refused', 'dashboard-wants-sign-in'] as const;
const USABLE: readonly RemoteFailureCode[] = ['key-missing', 'dashboard-wants-sign-in'];
/** An API server without a dashboard is an engine like any other: its chats take the legacy road. */
const HARMLESS: readonly RemoteFailureCode[] = ['rejected', 'dashboard-no-socket'];

/** What the user should know before this connection is saved; null when all is well. */
export async function inspectRemoteConnection(config: RemoteRequestConfig): Promise<RemoteFinding | null> {
  try {
    await (config.apiKey.trim() ? probeWithKey(config) : probeWithoutKey(config));
    return null;
  } catch (error) {
    if (!(error instanceof RemoteError)) throw error;
    const { code, message } = error;
    if (HARMLESS.includes(code)) return null;
    const own = OWN_WORDS.find((known) => known === code);
    return { code, text: own ? remoteText(`findings.${own}`) : message, usable: USABLE.includes(code) };
  }
}

async function probeWithKey(config: RemoteRequestConfig): Promise<void> {
  try {
    await probeRemoteDashboard(config);
  } catch (error) {
    throw error instanceof RemoteRequestError && error.statusCode === 404 && (await isModelServer(config))
      ? notAnEngine(config)
      : error;
  }
}

/** Only the engine's health can be asked without one. */
async function probeWithoutKey(config: RemoteRequestConfig): Promise<never> {
  const reply = await ask(config, remoteRestService(config) === 'dashboard' ? '/api/health' : '/health');
  const isOther = reply.status === 200 && !isRecord(parseJson(reply.text));
  throw isOther || (await isModelServer(config)) ? notAnEngine(config) : new RemoteError('key-missing');
}

/** It may well say that it is healthy, but it knows neither of these. */
async function isModelServer(config: RemoteRequestConfig): Promise<boolean> {
  const replies = await Promise.all(['/api/status', '/api/sessions'].map((path) => ask(config, path)));
  return replies.every(({ status }) => status === 404);
}

function ask(config: RemoteRequestConfig, path: string): Promise<Reply> {
  const key = config.apiKey.trim();
  const headers: Record<string, string> = key ? { Authorization: `Bearer ${key}` } : {};
  const url = remoteRestApiUrl(config, path);
  return exchange({ url, method: 'GET', headers, timeoutMs: 5000, repeatable: true, maxBytes: 1 << 20 });
}
