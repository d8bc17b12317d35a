import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AccountDeleteReply, AuthLogoutReply } from '../../shared/account.ts';
import {
  accountTransitionBlocked,
  clearSession,
  currentRootOwner,
  deleteAccount,
  forgetLoginEnding,
  loadSession,
  loginEnding,
  logout,
} from '../accounts/index.ts';
import { deleteSavedRelayToken } from '../cloud/index.ts';
import { isBackendUpdateInFlight } from '../engine-state/index.ts';
import { enforceRootSessionConsistency, otherKnownRoots } from '../root-switch/index.ts';
import { dataRootsActive, ownerAccountId, readOwner, SESSION_FILE_NAME } from '../roots/index.ts';
import type { EndedLogin } from './ended-login.ts';
import type { SignInParts } from './parts.ts';

/** For the service to hear of a sign-out, while the login is gone from here already. */
const SERVICE_PATIENCE_MS = 3000;

/**
 * Out of the active root first: whatever comes in between leaves nobody signed in. Then out of the account's other roots,
 * since no later launch would come back to them. False when the active root's file stays.
 */
function forgetLogin(): boolean {
  const isForgotten = clearSession();
  try {
    const accountId = ownerAccountId(currentRootOwner());
    for (const root of accountId ? otherKnownRoots() : []) {
      if (ownerAccountId(readOwner(root)) === accountId) clearSession(join(root, SESSION_FILE_NAME));
    }
    deleteSavedRelayToken();
  } catch (error) {
    console.warn('[auth] a sealed copy of the login may be left:', (error as Error).message);
  }
  return isForgotten;
}

/** At a start: a login that the service has ended before, and whose root was still in use, doesn't open it again. */
export function forgetEndedLogin(): void {
  if (loginEnding() && loadSession()) forgetLogin();
}

/** Forgets the login, and then leaves its root or takes its credentials from the processes that go on. */
export async function endLogin(parts: SignInParts): Promise<AuthLogoutReply> {
  return forgetLogin() ? leaveAccount(parts) : { ok: false, error: 'session-persist-failed' };
}

async function leaveAccount(parts: SignInParts): Promise<AuthLogoutReply> {
  if (await enforceRootSessionConsistency(parts.exit)) return { ok: true, relaunching: true };
  const clean = await parts.revertAfterLogout();
  if (clean.workersClean && clean.gatewaysClean) return { ok: true, ...clean };
  console.error('[auth] logout: chat worker 未核干净,建议重启应用彻底切断');
  return { ok: false, error: 'restart-required', ...clean };
}

/** Why a change of the login must not go on after its wait. */
function overtaken(token: string | undefined): string | undefined {
  if (isBackendUpdateInFlight()) return 'switch-busy';
  return dataRootsActive() && (accountTransitionBlocked() || loadSession() !== token) ? 'auth-superseded' : undefined;
}

/**
 * Out is out, whatever the service and the power do: the login is forgotten here before the service hears of it, and
 * what that answers is not looked at.
 */
export async function signOut(parts: SignInParts, ended: Pick<EndedLogin, 'isEnded'>): Promise<AuthLogoutReply> {
  const token = loadSession();
  const wasEnded = ended.isEnded();
  if (!forgetLogin()) return { ok: false, error: 'session-persist-failed' };
  parts.keepDrafts();
  if (!wasEnded) forgetLoginEnding(); // else the form after the restart says why it is there
  if (token) await Promise.race([logout(token), sleep(SERVICE_PATIENCE_MS, undefined, { ref: false })]);
  const error = overtaken(undefined);
  return error ? { ok: false, error } : leaveAccount(parts);
}

export async function deleteSignedInAccount(parts: SignInParts): Promise<AccountDeleteReply> {
  const token = loadSession();
  if (!token) return { ok: false, error: 'not-logged-in' };
  const answer = await deleteAccount(token);
  const error = overtaken(token);
  if (error) return { ok: false, error, deleted: answer.ok };
  if (answer.ok) return { ...(await endLogin(parts)), deleted: true };
  const refundableYuan = answer.data?.refundableYuan;
  return { ok: false, error: answer.error, ...(typeof refundableYuan === 'number' && { refundableYuan }) };
}
