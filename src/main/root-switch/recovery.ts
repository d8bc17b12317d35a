/** The two ways out of the recovery window that need no login. */
import type { RootSwitchResult } from '../../shared/account.ts';
import { getRootState } from '../roots/index.ts';
import { createSwitchDeps, type RootExit } from './switch-deps.ts';
import { leaveToGuestPreservingSession, restartCurrentRoot } from './transitions.ts';

export function recoveryRestart(exit: RootExit): Promise<RootSwitchResult> {
  const state = getRootState();
  return restartCurrentRoot({ ...exit, isCurrent: () => getRootState() === state && state?.startupDeferred === true });
}

export async function recoveryGuest(exit: RootExit): Promise<RootSwitchResult> {
  // A pointer that can't be read must not be replaced.
  if (getRootState()?.recoveryReason === 'identity-io-unknown')
    return { ok: false, error: 'session-recovery-required' };
  return leaveToGuestPreservingSession(createSwitchDeps(exit));
}
