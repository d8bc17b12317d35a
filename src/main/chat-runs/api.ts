import { enginePlace } from '../engine-state/index.ts';
import { getApiAuthHeaders, getApiUrl } from '../gateway/index.ts';
import { sshHost } from '../remote/index.ts';

/** The profile's API server, wherever it runs, and the headers that let a request in. */
export async function reachApi(profile?: string): Promise<{ url: string; headers: Record<string, string> }> {
  if (enginePlace() !== 'ssh') return { url: getApiUrl(profile), headers: getApiAuthHeaders(profile) };
  const { remoteUrl, apiKey } = await sshHost().gateways.target(profile);
  return { url: remoteUrl, headers: { Authorization: `Bearer ${apiKey}` } };
}
