import { setTimeout as sleep } from 'node:timers/promises';
import { bearer, bindInstall, isInstallBound, requestJson, telemetryHeaders } from '../../accounts/index.ts';
import type { RelayTokenKey } from '../relay-token-file.ts';

const DEFAULT_RETRY_DELAYS_MS = [2000, 8000];
const DEFAULT_HANDLE_NOT_READY_DELAYS_MS = [800, 2000, 5000, 8000, 12000];

/** Null when there was no usable answer. */
export type TokenAnswer =
  { token: string; attributed: boolean } | 'login-required' | 'handle-not-ready' | 'unbound' | null;

/** For who has no token yet: one for an installation that isn't bound to the account would end the login. */
export async function bindAndFetchToken(key: RelayTokenKey, session: string, profile: string): Promise<TokenAnswer> {
  const { ok, status, error } = isInstallBound(session, profile)
    ? { ok: true, status: 200 }
    : await bindInstall(session, profile);
  // Whether the login has ended, the token's own answer tells.
  if (ok || status === 401) return fetchToken(key, session, profile);
  console.warn('[relay] provision binding failed', status);
  if (error === 'handle-not-ready') return error;
  return status === 0 || status >= 500 ? null : 'unbound';
}

export async function fetchToken(key: RelayTokenKey, session: string, profile: string): Promise<TokenAnswer> {
  const { ok, status, error, data } = await requestJson(key.identityUrl, '/tokens', {
    method: 'POST',
    body: { installId: key.installId },
    headers: { 'content-type': 'application/json', ...telemetryHeaders(profile), ...bearer(session) },
    logTag: '[relay]',
  });
  if (status === 401 && error === 'login-required') return error;
  if (status === 409 && error === 'handle-not-ready') return error;
  if (ok && typeof data?.token === 'string' && data.token)
    return { token: data.token, attributed: data.attributed === true };
  if (status !== 0) console.error('[relay] provision failed: HTTP', status);
  return null;
}

/** Each kind of failure has its own waits. Who has a token already doesn't wait for the service to get ready. */
export async function fetchWithRetries(
  ask: () => Promise<TokenAnswer>,
  { hasToken, isCurrent }: { hasToken: boolean; isCurrent(): boolean },
  wait = (ms: number): Promise<unknown> => sleep(ms, undefined, { ref: false }),
): Promise<TokenAnswer> {
  const afterSilence = [...DEFAULT_RETRY_DELAYS_MS];
  const afterNotReady = hasToken ? [] : [...DEFAULT_HANDLE_NOT_READY_DELAYS_MS];
  while (isCurrent()) {
    const answer = await ask();
    const delay = answer === null ? afterSilence.shift() : answer === 'handle-not-ready' && afterNotReady.shift();
    if (!delay) return answer;
    await wait(delay);
  }
  return null;
}
