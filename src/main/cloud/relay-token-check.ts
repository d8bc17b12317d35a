import { bearer, requestJson } from '../accounts/index.ts';
import { rawRelayEnv, strictHttpsEndpoint } from './endpoints.ts';
import { getRelayToken } from './relay.ts';

/** Asks the relay for its models, which costs nothing. Undefined when that says nothing about the token. */
export async function isRelayTokenTaken(profile: string): Promise<boolean | undefined> {
  const token = getRelayToken();
  const relay = strictHttpsEndpoint(rawRelayEnv(profile)?.newApiBaseUrl);
  if (!relay || !token) return undefined;
  const { ok, status, data } = await requestJson(relay, '/models', { headers: bearer(token) });
  if (status === 401 && data?.error) return false; // without a reason, it isn't the relay that has answered
  return ok || undefined;
}
