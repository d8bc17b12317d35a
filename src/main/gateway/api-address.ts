import { once } from 'node:events';
import { get as getHttp, type IncomingMessage } from 'node:http';
import { get as getHttps } from 'node:https';
import { normaliseRemoteUrl } from '../../shared/engine/remote-url.ts';
import { getApiServerKey, getConnectionConfig } from '../engine-files/index.ts';
import { agentFor } from '../network/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import { getExistingProfilePort, getProfilePort } from './ports.ts';

const HEALTH_LIMIT_MS = 1500;

export const localApiUrl = (port: number) => `http://127.0.0.1:${port}`;

/** The base address of the engine's API. With `readOnly`, no port is chosen and nothing written. Not for an SSH host,
 * whose addresses are handed out with their keys. */
export function getApiUrl(profile?: string, { readOnly = false } = {}): string {
  const { mode, remoteUrl } = getConnectionConfig();
  if (mode === 'ssh') throw new Error('SSH tunnel is not active');
  if (mode === 'remote' && remoteUrl.trim()) {
    const base = normaliseRemoteUrl(remoteUrl);
    if (!base) throw new Error('remote-url-invalid');
    return base;
  }
  return localApiUrl((readOnly ? getExistingProfilePort : getProfilePort)(profileOrActive(profile)));
}

export const bearer = (key: string): Record<string, string> => (key ? { Authorization: `Bearer ${key}` } : {});

/** Without a remote address requests go to the local port, which the remote engine's key isn't meant for. */
function getRemoteAuthHeader(): Record<string, string> {
  const { mode, remoteUrl, apiKey } = getConnectionConfig();
  return bearer(mode === 'remote' && remoteUrl.trim() ? apiKey : '');
}

export function getApiAuthHeaders(profile?: string): Record<string, string> {
  if (getConnectionConfig().mode !== 'local') return getRemoteAuthHeader();
  return bearer(getApiServerKey(profileOrActive(profile)));
}

/** Under which what an engine can do is remembered. */
export const capabilityCacheKey = (url: string, headers: Record<string, string>) =>
  `${url}|${headers.Authorization ? 'auth' : 'anon'}`;

/** Whether anybody answers there. It says nothing of who does, so the request carries no key. Never rejects. */
export async function answersHealth(baseUrl: string): Promise<boolean> {
  try {
    const url = new URL(`${baseUrl}/health`);
    const get = url.protocol === 'https:' ? getHttps : getHttp;
    const request = get(url, { agent: agentFor(url), signal: AbortSignal.timeout(HEALTH_LIMIT_MS) });
    const [{ statusCode }] = (await once(request, 'response')) as [IncomingMessage];
    request.on('error', () => {}).destroy(); // the status is all that is wanted
    return statusCode === 200;
  } catch {
    return false; // nobody there, or too slow
  }
}

export async function isApiServerReady(profile?: string): Promise<boolean> {
  try {
    return await answersHealth(getApiUrl(profile));
  } catch {
    return false; // no address to ask
  }
}
