import { setTimeout as sleep } from 'node:timers/promises';
import type { AuthVerifyReply } from '../../shared/account.ts';
import {
  bindInstall,
  forgetLoginEnding,
  loadSession,
  loginEnding,
  markLoginGateCompleted,
  saveSessionForAccount,
  verifyCode,
  verifyPersistedSessionForAccount,
} from '../accounts/index.ts';
import { holdProvisioningUntil } from '../cloud/index.ts';
import { isBackendUpdateInFlight } from '../engine-state/index.ts';
import { commitAuthenticatedSession, commitAuthenticatedSessionAndRestart } from '../root-switch/index.ts';
import { dataRootsActive, getRootState, normalizeAccountId } from '../roots/index.ts';
import type { EndedLogin } from './ended-login.ts';
import { type HeldLogin, holdLogin, isHeldLoginCurrent, resolveAccountId, startedLocked } from './held-login.ts';
import type { SignInParts } from './parts.ts';
import { routeLoginToDataRoot } from './routing.ts';
import { endLogin } from './sign-out.ts';

const BINDING_PATIENCE_MS = 3000;

const refused = (error: string): AuthVerifyReply => ({ ok: false, error });

/** From a phone number and its code to a login that is kept in the account's own root. */
export async function signIn(
  parts: SignInParts,
  ended: Pick<EndedLogin, 'isEnded'>,
  phone: string,
  code: string,
): Promise<AuthVerifyReply> {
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
  forgetLoginEnding();
  return putToUse(parts, ended, token, () => !dataRootsActive() || isHeldLoginCurrent(saved));
}

/** What was cached for a login that didn't know its account goes to the new one, if that is the same person's. */
async function inheritCatalog({ migrateCatalogScope }: SignInParts, before: HeldLogin, saved: HeldLogin) {
  if (!migrateCatalogScope || !before.token || before.accountId || !before.catalogScope || !saved.catalogScope) return;
  const isSame = (await resolveAccountId(before.token)) === saved.accountId;
  if (isSame && isHeldLoginCurrent(saved)) migrateCatalogScope(before.catalogScope, saved.catalogScope);
}

/**
 * Binds the installation, and hands the login to the engines. A service that is slow or not ready costs nobody the login:
 * the first chat fetches what is missing.
 */
async function putToUse(
  parts: SignInParts,
  ended: Pick<EndedLogin, 'isEnded'>,
  token: string,
  isCurrent: () => boolean,
): Promise<AuthVerifyReply> {
  const binding = bindInstall(token).then(({ ok, error }) => {
    if (!ok) console.warn('[auth] bind after login failed:', error);
  });
  holdProvisioningUntil(binding); // a token for an installation that isn't bound yet would end the login
  const [switching] = await Promise.all([
    parts.reprovisionAfterLogin(),
    Promise.race([binding, sleep(BINDING_PATIENCE_MS, undefined, { ref: false })]),
  ]);
  const ending = loadSession() && !ended.isEnded() ? undefined : loginEnding();
  if (ending) return undo(parts, ending); // the service has refused it its token
  if (!isCurrent()) return refused('auth-superseded');
  parts.notifyChatReadinessInvalidated();
  return { ok: true, switching };
}

async function undo(parts: SignInParts, why: string): Promise<AuthVerifyReply> {
  const { relaunching } = await endLogin(parts);
  return { ...refused(why), ...(relaunching && { relaunching }) };
}
