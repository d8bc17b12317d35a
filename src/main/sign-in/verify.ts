import type { AuthVerifyReply } from '../../shared/account.ts';
import {
  bindInstall,
  loadSession,
  markLoginGateCompleted,
  saveSessionForAccount,
  verifyCode,
  verifyPersistedSessionForAccount,
} from '../accounts/index.ts';
import { isBackendUpdateInFlight } from '../engine-state/index.ts';
import { commitAuthenticatedSession, commitAuthenticatedSessionAndRestart } from '../root-switch/index.ts';
import { dataRootsActive, getRootState, normalizeAccountId } from '../roots/index.ts';
import { type HeldLogin, holdLogin, isHeldLoginCurrent, resolveAccountId, startedLocked } from './held-login.ts';
import type { SignInParts } from './parts.ts';
import { routeLoginToDataRoot } from './routing.ts';
import { endLogin } from './sign-out.ts';

const refused = (error: string): AuthVerifyReply => ({ ok: false, error });

/** From a phone number and its code to a login that is kept in the account's own root. */
export async function signIn(parts: SignInParts, phone: string, code: string): Promise<AuthVerifyReply> {
  if (getRootState()?.recoveryReason === 'identity-io-unknown') return refused('session-recovery-required');
  const held = holdLogin();
  const { ok, status, data, error } = await verifyCode(phone, code);
  const token = data?.sessionToken;
  if (!ok || typeof token !== 'string' || !token) return { ...refused(error ?? 'verify-failed'), status };
  if (isBackendUpdateInFlight()) return refused('switch-busy');
  if (loadSession() !== held.token) return refused('auth-superseded');

  let accountId = normalizeAccountId(data?.accountId);
  if (dataRootsActive()) {
    const routing = await routeLoginToDataRoot(parts.exit, { token, accountId }, held);
    if ('reply' in routing) return routing.reply;
    if (!isHeldLoginCurrent(held)) return refused('auth-superseded');
    const commit = { ...routing, token, identityPick: true };
    if (startedLocked()) return commitAuthenticatedSessionAndRestart(parts.exit, commit);
    accountId = routing.accountId;
    const kept = commitAuthenticatedSession(commit) && verifyPersistedSessionForAccount(token, accountId);
    if (!kept) return refused('session-persist-failed');
  } else {
    saveSessionForAccount(token, accountId);
    if (loadSession() !== token) return refused('session-persist-failed'); // the file still holds the earlier login
  }

  const saved = holdLogin();
  void inheritCatalog(parts, held, saved);
  markLoginGateCompleted();
  return putToUse(parts, token, () => !dataRootsActive() || isHeldLoginCurrent(saved));
}

/** What was cached for a login that didn't know its account goes to the new one, if that is the same person's. */
async function inheritCatalog({ migrateCatalogScope }: SignInParts, before: HeldLogin, saved: HeldLogin) {
  if (!migrateCatalogScope || !before.token || before.accountId || !before.catalogScope || !saved.catalogScope) return;
  const isSame = (await resolveAccountId(before.token)) === saved.accountId;
  if (isSame && isHeldLoginCurrent(saved)) migrateCatalogScope(before.catalogScope, saved.catalogScope);
}

/** Binds the installation, and hands the login to the engines. Where the relay needs it and doesn't get it, it is undone. */
async function putToUse(parts: SignInParts, token: string, isCurrent: () => boolean): Promise<AuthVerifyReply> {
  const relayActive = parts.relayActive();
  const bound = await bindInstall(token);
  if (!isCurrent()) return refused('auth-superseded');
  if (!bound.ok) console.warn('[auth] bind after login failed:', bound.error);

  const switching = bound.ok && (await parts.reprovisionAfterLogin()).switched;
  if (!isCurrent()) return refused('auth-superseded');
  if (relayActive && !switching) {
    const { relaunching } = await endLogin(parts);
    return { ...refused('handle-not-ready'), ...(relaunching && { relaunching }) };
  }
  parts.notifyChatReadinessInvalidated();
  return { ok: true, switching };
}
