import type { AuthVerifyReply } from '../../shared/account.ts';
import { getLoginGateOutcome, installId, isSessionRecoveryRequired, readySafeStorage } from '../accounts/index.ts';
import { isBackendUpdateInFlight, isRemoteMode } from '../engine-state/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import {
  createSwitchDeps,
  pointerTo,
  type RootExit,
  type RootSteps,
  requireRootState,
  rootMetadataTransaction,
  switchToAccountRoot,
} from '../root-switch/index.ts';
import {
  accountRootFor,
  type ClaimSource,
  ownerAccountId,
  ownerKey,
  type RootOwner,
  type RootOwnerRecord,
  readOwner,
  sameDir,
} from '../roots/index.ts';
import { type HeldLogin, isHeldLoginCurrent, resolveAccountId } from './held-login.ts';
import { decideLoginRoot } from './login-root.ts';
import { findOwnRoot, installsOf, isRoundedId } from './own-root.ts';

interface FreshLogin {
  token: string;
  /** Null when the service left it out. */
  accountId: string | null;
}

/** Either the sign-in has ended with `reply`, or it goes on in the active root. */
type LoginRouting = { reply: AuthVerifyReply } | ({ accountId: string } & RootSteps);

const refused = (error: string): LoginRouting => ({ reply: { ok: false, error } });

/** Takes a login that the service has just confirmed to the root that belongs to its account. */
export async function routeLoginToDataRoot(exit: RootExit, login: FreshLogin, held: HeldLogin): Promise<LoginRouting> {
  const { token } = login;
  const state = requireRootState();
  const root = enginePaths.OSTREL_HOME;
  const owner = readOwner(root);
  const remoteMode = isRemoteMode();
  const isStale = () =>
    isBackendUpdateInFlight() ||
    !isHeldLoginCurrent(held) ||
    isRemoteMode() !== remoteMode ||
    ownerKey(readOwner(root)) !== ownerKey(owner);

  const askInstalls = () => installsOf(token);

  const accountId = login.accountId ?? (await resolveAccountId(token));
  if (isStale()) return refused('auth-superseded');
  if (!accountId) return refused('account-id-missing');
  if (owner === 'unknown') return refused('session-recovery-required');

  const own = await findOwnRoot(state.legacyRoot, accountId, askInstalls);
  if (isStale()) return refused('auth-superseded');
  if (own === 'undecided') return refused('network');
  const newAccountRoot = accountRootFor(state.legacyRoot, accountId);
  const ownRoot = own?.root ?? newAccountRoot;

  const switchTo = async (target: string): Promise<LoginRouting> => {
    if (remoteMode) return refused('account-switch-remote-mode');
    const deps = createSwitchDeps(exit, { identityPick: true });
    return { reply: await switchToAccountRoot({ target, token, accountId, proven: true }, deps) };
  };

  let verifiedPreviousAccountId: string | null = null;
  let installBound: boolean | null = null;
  const priorLoginOnRoot = owner === null && getLoginGateOutcome() === 'succeeded';
  if (owner === null) {
    // A root without an owner that holds somebody's login is that person's; in doubt it is not this one's.
    if (state.recoveryReason || isSessionRecoveryRequired()) return switchTo(ownRoot);
    // Where the service doesn't say, the next try asks again: a new root would hide this one for ever.
    if (held.token) {
      const previous = held.accountId ?? (await resolveAccountId(held.token));
      if (previous === undefined) return refused('network');
      verifiedPreviousAccountId = previous;
    } else if (state.upgradeAdoptionPending) return switchTo(ownRoot);
    else if (!remoteMode && priorLoginOnRoot) {
      const installs = await askInstalls();
      if (!installs) return refused('network');
      installBound = installs.includes(installId());
    }
    if (isStale()) return refused('auth-superseded');
    if (held.token && verifiedPreviousAccountId !== accountId) return switchTo(ownRoot);
  }

  const decision = decideLoginRoot({
    accountId,
    currentOwner: owner,
    remoteMode,
    // Also the active one, when its owner file is what has to be mended.
    existingAccountRoot: own && (owner !== null || !sameDir(own.root, root)) ? own.root : null,
    newAccountRoot,
    installBound,
    priorLoginOnRoot,
    verifiedPreviousAccountId,
  });
  if (decision.action === 'blocked') return refused('account-switch-remote-mode');
  if (decision.action === 'switch') return switchTo(decision.target);
  if (!readySafeStorage.available()) return refused('secure-storage-unavailable');
  if (decision.action === 'claim') return { accountId, ...bindingSteps(root, owner, accountId, decision.claimedBy) };
  return owner === null ? { accountId } : { accountId, ...bindingSteps(root, owner, accountId) };
}

/** Makes the active root the one that the next launch opens; with `claimedBy`, the account's own first. */
export function bindingSteps(root: string, owner: RootOwner, accountId: string, claimedBy?: ClaimSource): RootSteps {
  const transaction = rootMetadataTransaction();
  const orgId = typeof owner === 'object' && owner?.kind === 'org' ? owner.orgId : undefined;
  return {
    commitRoot() {
      if (claimedBy) transaction.claim(root, accountId, claimedBy);
      else if (typeof owner === 'object' && isRoundedId(ownerAccountId(owner), accountId)) {
        transaction.replaceDamagedOwner(root, { ...owner, accountId } as RootOwnerRecord);
      }
      transaction.pointer(pointerTo(root, { accountId, orgId }));
    },
    rollbackRoot: transaction.rollback,
  };
}
