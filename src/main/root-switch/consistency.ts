import {
  clearSession,
  inspectPersistedSessionForAccount,
  loadSession,
  noteLoginEnding,
  sessionRecoveryReason,
} from '../accounts/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import {
  clearRootRecoveryProof,
  dataRootsActive,
  getRootState,
  type RecoveryReason,
  readOwner,
  requireRootRecovery,
} from '../roots/index.ts';
import { createSwitchDeps, type RootExit } from './switch-deps.ts';
import { leaveToGuestRoot } from './transitions.ts';

/** What can't be read may be sound, so it is never a reason to leave. The first rule that fits decides. */
function judgeRoot(): 'usable' | 'verified' | 'leave' | 'another-account' | RecoveryReason {
  const state = getRootState();
  if (!dataRootsActive() || state?.recoveryReason === 'identity-io-unknown') return 'usable';
  const owner = readOwner(enginePaths.OSTREL_HOME);
  if (owner === 'unknown') return 'identity-io-unknown';
  if (owner === 'corrupt') return 'leave';
  if (owner === null) {
    return !state?.upgradeAdoptionPending || loadSession() ? 'usable' : (sessionRecoveryReason() ?? 'leave');
  }
  if (owner.kind === 'guest') return 'usable';
  const session = inspectPersistedSessionForAccount(owner.accountId);
  if (session.status === 'unknown') return session.reason;
  if (session.status === 'identity-mismatch') return 'another-account';
  return session.status === 'verified' ? 'verified' : 'leave';
}

/** Accepts the active root, puts it into recovery, or leaves it for the guest's: true when the application relaunches. */
export async function enforceRootSessionConsistency(exit: RootExit): Promise<boolean> {
  const verdict = judgeRoot();
  if (verdict === 'another-account') noteLoginEnding('login-of-another-account');
  if (verdict === 'leave' || verdict === 'another-account') {
    clearSession();
    await leaveToGuestRoot(createSwitchDeps(exit));
    return true;
  }
  if (verdict === 'verified') clearRootRecoveryProof();
  else if (verdict !== 'usable') {
    console.warn('[data-roots] session recovery required', { reason: verdict });
    requireRootRecovery(verdict);
  }
  return false;
}
