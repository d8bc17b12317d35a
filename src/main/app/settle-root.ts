/*
 * Decides how a start may go on: 'open', 'recovery' or 'ended'. It first makes root and login
 * agree, then tries a legacy login if the root's data could not be decrypted, and only with a root
 * free of a recovery reason does it stop the gateways and browsers of other known roots. The
 * root's state is fetched anew at each decision, since the steps between may have changed it. A
 * quit is asked about after the waits and gives 'ended'.
 */
import { loadSessionAccountId } from '../accounts/index.ts';
import { stopGatewaysOfOtherRoots } from '../gateway/index.ts';
import { type LegacyHelper, tryMigrateLegacySession } from '../legacy-login/index.ts';
import {
  adoptUpgradeRootOwner,
  enforceRootSessionConsistency,
  otherKnownRoots,
  type RootExit,
  stopOwnedDebugBrowsers,
} from '../root-switch/index.ts';
import { getRootState } from '../roots/index.ts';
import { forgetEndedLogin } from '../sign-in/index.ts';
import type { StageLog } from './stages.ts';

/** The first steps of a start: root and login agree, and nothing of another root runs. "ended": the start stops here. */
export async function settleRoot(
  exit: RootExit,
  stages: StageLog,
  quitting: () => boolean,
  legacyHelper?: LegacyHelper,
): Promise<'open' | 'recovery' | 'ended'> {
  // A sweep that fails is logged and passed over, so it can't stop the start. The stage is entered
  // before the run because `fail` puts it in front: a rejected gateway sweep reads
  // 'gateway-cleanup-enter:gateway-cleanup-rejected'.
  async function sweep(stage: string, name: string, run: () => Promise<void>): Promise<void> {
    stages.enter(`${stage}-enter`);
    try {
      await run();
      stages.enter(`${stage}-return`);
    } catch {
      stages.fail(`${stage}-rejected`);
      console.warn(`[MAIN BOOT] ${name} cleanup unavailable`, { status: 'unverified' });
    }
  }

  async function restartsWithLegacyLogin(): Promise<boolean> {
    stages.enter('legacy-recovery-enter');
    try {
      // The question is turned round here: this callback says whether the work may go on.
      const result = await tryMigrateLegacySession(exit, () => !quitting(), legacyHelper);
      stages.enter('legacy-recovery-return');
      if (result.kind === 'recovery-required') console.warn('[auth] legacy login not migrated:', result.reason);
      if (result.kind === 'migrated-restarting') stages.note('legacy-restart-skip');
      return result.kind === 'migrated-restarting';
    } catch {
      stages.fail('legacy-recovery-rejected');
      console.warn('[MAIN BOOT] Legacy session recovery unavailable');
      return false;
    }
  }

  stages.enter('consistency-enter');
  forgetEndedLogin();
  const leaving = await enforceRootSessionConsistency(exit);
  stages.enter('consistency-return');
  if (leaving) stages.note('consistency-skip');
  if (leaving || quitting()) return 'ended';
  // Only a failed decryption leads to the legacy login. If that migrated and restarts, this start
  // is over; otherwise the next line looks at the reason again and shows recovery if it still
  // stands.
  if (getRootState()?.recoveryReason === 'decrypt-failed' && ((await restartsWithLegacyLogin()) || quitting()))
    return 'ended';
  if (getRootState()?.recoveryReason) return 'recovery';

  adoptUpgradeRootOwner(loadSessionAccountId());
  await sweep('gateway-cleanup', 'Gateway', async () => {
    const { signalled, survivors } = await stopGatewaysOfOtherRoots(otherKnownRoots());
    // Survivors don't reject, so the stage still ends with its '-return' line.
    if (survivors > 0) console.warn('[MAIN BOOT] Gateway cleanup incomplete', { signalled, unverified: survivors });
  });
  if (quitting()) return 'ended';
  await sweep('browser-cleanup', 'Browser', async () => {
    const result = await stopOwnedDebugBrowsers(otherKnownRoots());
    if (result.clean) console.info('[MAIN BOOT] Browser cleanup', result);
    else console.warn('[MAIN BOOT] Browser cleanup incomplete', result);
  });
  if (quitting()) return 'ended';
  // Asked last, so a root whose adoption is still pending has had its sweeps before recovery is
  // shown.
  return getRootState()?.upgradeAdoptionPending ? 'recovery' : 'open';
}
