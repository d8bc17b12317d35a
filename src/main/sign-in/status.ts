import type { AccountRecord, AuthStatusReply } from '../../shared/account.ts';
import {
  authAvailable,
  authBusy,
  bindInstall,
  clearSession,
  currentRootOwner,
  fetchMe,
  installId,
  loadSession,
  loadSessionAccountId,
  noteLoginEnding,
  saveSessionForAccount,
} from '../accounts/index.ts';
import { isBackendUpdateInFlight } from '../engine-state/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import {
  commitAuthenticatedSession,
  commitAuthenticatedSessionAndRestart,
  enforceRootSessionConsistency,
  restartPendingUpgrade,
} from '../root-switch/index.ts';
import { dataRootsActive, getRootState, normalizeAccountId, ownerAccountId, readOwner } from '../roots/index.ts';
import type { EndedLogin } from './ended-login.ts';
import { holdLogin, startedLocked } from './held-login.ts';
import { isRoundedId } from './own-root.ts';
import type { SignInParts } from './parts.ts';
import { bindingSteps } from './routing.ts';
import { endLogin } from './sign-out.ts';

type Unconfirmed = Omit<AuthStatusReply, 'available' | 'loggedIn'>;

/**
 * Who is signed in, as the service says now. Without its answer the login is kept, and the reply has an error. While the
 * engine is replaced, nothing is changed about the login.
 */
export async function readAuthStatus(parts: SignInParts, ended: EndedLogin): Promise<AuthStatusReply> {
  const available = authAvailable();
  const nobody = (why?: Unconfirmed): AuthStatusReply => ({ available, loggedIn: false, ...why });
  if (authBusy()) return nobody({ error: 'switch-busy' });
  if (!isBackendUpdateInFlight() && (await enforceRootSessionConsistency(parts.exit)))
    return nobody({ relaunching: true });
  if (getRootState()?.recoveryReason) return nobody({ error: 'session-recovery-required', recoveryRequired: true });
  if (authBusy()) return nobody({ error: 'switch-busy' });
  const token = available && loadSession();
  if (!token) return nobody();
  if (await ended.isHeld()) return nobody({ signInAgain: true });

  const isSuperseded = () => authBusy() || loadSession() !== token;
  /** Ends this login, at once only if nobody needs its root. */
  async function leave(end: () => Promise<Unconfirmed>): Promise<Unconfirmed> {
    const mustWait = await ended.mustWait();
    if (isBackendUpdateInFlight() || isSuperseded()) return { error: 'auth-superseded' }; // a later login isn't to end
    if (!mustWait) return end();
    ended.endWhenLeft(end);
    return { signInAgain: true };
  }

  const me = await fetchMe(token);
  if (isSuperseded()) return nobody({ error: 'auth-superseded' });
  const account = me.data ?? {};
  const accountId = normalizeAccountId(account.accountId);
  const isStillRounded = accountId !== null && hasRoundedOwner(accountId, account);
  if (isBackendUpdateInFlight()) {
    const isAsBefore = me.ok && (isStillRounded || accountId === loadSessionAccountId());
    return isAsBefore ? { available, loggedIn: true, account } : nobody({ error: 'switch-busy' });
  }
  // Without a code of the service's own it is the word of whoever stands between, as a hotel's network.
  if (me.status === 401 && me.error) {
    noteLoginEnding('login-expired');
    return nobody(
      await leave(async () => {
        const { ok: _, ...left } = await endLogin(parts);
        return left;
      }),
    );
  }
  if (!me.ok) return nobody({ error: me.error ?? 'server-error' });

  if (isStillRounded && !(await ended.isChatAtWork()) && !isSuperseded()) takeExactId(token, accountId);
  const unsettled = isStillRounded ? undefined : await settleAccount(parts, leave, token, accountId);
  if (unsettled) return nobody(unsettled);
  await topUpBinding(token, account);
  return isSuperseded() ? nobody({ error: 'auth-superseded' }) : { available, loggedIn: true, account };
}

/** An earlier version has rounded the id, and this is their root all the same. */
const hasRoundedOwner = (accountId: string, { installs }: AccountRecord): boolean =>
  dataRootsActive() &&
  isRoundedId(ownerAccountId(currentRootOwner()), accountId) &&
  installs?.includes(installId()) === true;

/** What fails is done at the next look at the status. */
function takeExactId(token: string, accountId: string): void {
  const root = enginePaths.OSTREL_HOME;
  commitAuthenticatedSession({ token, accountId, ...bindingSteps(root, readOwner(root), accountId) });
}

/** Makes the root and the kept login agree with the account that the service names; nothing when they do. */
async function settleAccount(
  { exit, migrateCatalogScope }: SignInParts,
  leave: (end: () => Promise<Unconfirmed>) => Promise<Unconfirmed>,
  token: string,
  accountId: string | null,
): Promise<Unconfirmed | undefined> {
  const rooted = dataRootsActive();
  const owner = rooted ? ownerAccountId(currentRootOwner()) : null;
  // An answer without an account, such as a hotel's welcome page, is no reason to sign anybody out.
  if (!accountId) return owner || startedLocked() ? { error: 'account-identity-unavailable' } : undefined;
  if (owner && owner !== accountId) {
    noteLoginEnding('login-of-another-account');
    return leave(async () => {
      clearSession();
      return { relaunching: await enforceRootSessionConsistency(exit), error: 'root-identity-mismatch' };
    });
  }

  const before = holdLogin();
  if (rooted && startedLocked()) {
    const { ok: _, ...restart } = await (before.accountId === accountId
      ? restartPendingUpgrade(exit, accountId)
      : commitAuthenticatedSessionAndRestart(exit, { token, accountId }));
    return restart;
  }
  if (before.accountId === accountId) return undefined;

  if (!rooted) saveSessionForAccount(token, accountId);
  else if (!commitAuthenticatedSession({ token, accountId })) return { error: 'session-persist-failed' };
  const { catalogScope } = holdLogin();
  if (!before.accountId && before.catalogScope && catalogScope)
    migrateCatalogScope?.(before.catalogScope, catalogScope);
  return undefined;
}

async function topUpBinding(token: string, { installs }: AccountRecord): Promise<void> {
  try {
    const id = installId();
    if (id && !installs?.includes(id)) await bindInstall(token);
  } catch {
    // The next look at the status tries again.
  }
}
