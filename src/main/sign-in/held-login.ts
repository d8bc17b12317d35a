import {
  accountTransitionBlocked,
  fetchMe,
  loadSession,
  loadSessionAccountId,
  loadSessionCatalogScopeKey,
} from '../accounts/index.ts';
import { getRootState, normalizeAccountId } from '../roots/index.ts';

/** The login as it stood before a wait. */
export interface HeldLogin {
  token?: string;
  accountId?: string;
  catalogScope?: string;
}

export const holdLogin = (): HeldLogin => ({
  token: loadSession(),
  accountId: loadSessionAccountId(),
  catalogScope: loadSessionCatalogScopeKey(),
});

export const isHeldLoginCurrent = (held: HeldLogin) =>
  !accountTransitionBlocked() && JSON.stringify(holdLogin()) === JSON.stringify(held);

/** Null for a login that the service refuses; undefined when it doesn't say. */
export async function resolveAccountId(token: string): Promise<string | null | undefined> {
  const { ok, status, error, data } = await fetchMe(token);
  const isItsFault = status >= 400 && status < 500 && status !== 408 && status !== 429;
  if (isItsFault && error) return null;
  return (ok && normalizeAccountId(data?.accountId)) || undefined;
}

/** This process shows the recovery window only: a login takes effect by a restart. */
export function startedLocked(): boolean {
  const state = getRootState();
  return state?.upgradeAdoptionPending === true || state?.startupDeferred === true;
}
