/** An install root that holds a login from before there were data roots becomes that account's own. */
import type { RootSwitchResult } from '../../shared/account.ts';
import { loadSession, verifyPersistedSessionForAccount } from '../accounts/index.ts';
import { isBackendUpdateInFlight } from '../engine-state/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { getRootState, markUpgradeAdoptionDone, ownerAccountId, ownerKey, readOwner, sameDir } from '../roots/index.ts';
import { pointerTo, rootMetadataTransaction } from './metadata.ts';
import type { RootExit } from './switch-deps.ts';
import { restartCurrentRoot } from './transitions.ts';

/** `keepPending` leaves the root locked, for a relaunch to open. */
export function adoptUpgradeRootOwner(accountId: string | undefined, keepPending = false): boolean {
  const state = getRootState();
  const root = enginePaths.OSTREL_HOME;
  // Only the active legacy root with an adoption still pending qualifies. During a backend update
  // nothing is changed, so a later call can still adopt it.
  if (isBackendUpdateInFlight() || !state?.upgradeAdoptionPending || !sameDir(root, state.legacyRoot)) return false;
  if (!accountId || !verifyPersistedSessionForAccount(loadSession() ?? '', accountId)) return false;

  const transaction = rootMetadataTransaction();
  try {
    // The claim comes before the pointer: if the root turns out to be another account's, it throws
    // and no pointer is written. A failure of either step rolls back what was done.
    transaction.claim(root, accountId, 'session');
    transaction.pointer(pointerTo(root, { accountId }, keepPending));
  } catch (error) {
    console.warn('[data-roots] adoption failed:', (error as Error).message);
    transaction.rollback();
    return false;
  }
  if (!keepPending) markUpgradeAdoptionDone();
  return true;
}

/** For a locked start whose root already holds this account's login. */
export function restartPendingUpgrade(exit: RootExit, accountId: string): Promise<RootSwitchResult> {
  const root = enginePaths.OSTREL_HOME;
  const token = loadSession() ?? '';
  const pending = getRootState()?.upgradeAdoptionPending === true;
  const owner = readOwner(root);
  // A root without an owner counts as theirs only while an upgrade is pending; otherwise the
  // recorded owner must be this account.
  const mayBeTheirs = owner === null ? pending : ownerAccountId(owner) === accountId;
  return restartCurrentRoot({
    ...exit,
    // Compares against the owner and token read at the call, so a change of either in the meantime
    // makes the restart no longer current.
    isCurrent: () =>
      mayBeTheirs &&
      ownerKey(readOwner(root)) === ownerKey(owner) &&
      verifyPersistedSessionForAccount(token, accountId),
    // With no upgrade pending there is nothing to claim, and the step counts as done; otherwise
    // the adoption's result decides.
    commitAfterRetirement: () => !pending || adoptUpgradeRootOwner(accountId, true),
  });
}
