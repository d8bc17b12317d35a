import type { RemoteChatTransport } from '../../../shared/engine/connection.ts';
import { normaliseRemoteUrl } from '../../../shared/engine/remote-url.ts';
import { RemoteError } from '../failure.ts';

type RemoteService = 'dashboard' | 'api-server';

/** Where a request goes. It holds the key, so it never leaves the main process. */
export interface RemoteRequestConfig {
  remoteUrl: string;
  apiKey: string;
  /** Absent, empty and "default" all mean the default profile. */
  profile?: string;
  /** Without one the chat transport decides. */
  service?: RemoteService;
  remoteChatTransport?: RemoteChatTransport;
  /** What failures call its machine, where the address is that of a tunnel's near end. */
  host?: string;
}

export const remoteRestService = ({ service, remoteChatTransport }: RemoteRequestConfig): RemoteService =>
  service ?? (remoteChatTransport === 'auto' ? 'api-server' : 'dashboard');

/** Nothing for the default profile. */
export function namedProfile({ profile }: RemoteRequestConfig): string | undefined {
  const name = profile?.trim();
  return name && name !== 'default' ? name : undefined;
}

/** Throws for an address that can't be asked. */
export function normalizeRemoteDashboardBaseUrl(address: string): string {
  if (!address.trim()) throw new RemoteError('url-missing');
  const base = normaliseRemoteUrl(address);
  if (!base) throw new RemoteError('url-invalid');
  return base;
}

/** The machine's name for the user. */
export const hostOf = ({ host, remoteUrl }: RemoteRequestConfig): string =>
  host ?? new URL(normalizeRemoteDashboardBaseUrl(remoteUrl)).host;

/** `path` begins with a slash, so only scheme, host and port of the address count. */
export function remoteRestApiUrl(config: RemoteRequestConfig, path: string): URL {
  const base = normalizeRemoteDashboardBaseUrl(config.remoteUrl);
  const profile = namedProfile(config);
  if (profile && remoteRestService(config) === 'api-server') {
    return new URL(`/p/${encodeURIComponent(profile)}${path}`, base);
  }
  const url = new URL(path, base);
  if (profile) url.searchParams.set('profile', profile);
  return url;
}

export const sessionPath = (sessionId: string, rest = ''): string =>
  `/api/sessions/${encodeURIComponent(sessionId)}${rest}`;
