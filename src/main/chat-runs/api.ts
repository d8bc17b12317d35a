import { enginePlace } from '../engine-state/index.ts';
import { getApiAuthHeaders, getApiUrl } from '../gateway/index.ts';
import { sshHost } from '../remote/index.ts';

interface ChatApi {
  url: string;
  /** They let a request in. */
  headers: Record<string, string>;
  /** What failures call its machine, where the address is that of a tunnel's near end. */
  host?: string;
}

/** The profile's API server, wherever it runs. */
export async function reachApi(profile?: string): Promise<ChatApi> {
  if (enginePlace() !== 'ssh') return { url: getApiUrl(profile), headers: getApiAuthHeaders(profile) };
  const { remoteUrl, apiKey, host } = await sshHost().gateways.target(profile, { atWish: true });
  return { url: remoteUrl, headers: { Authorization: `Bearer ${apiKey}` }, host };
}
