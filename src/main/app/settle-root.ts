import { loadSessionAccountId } from '../accounts/index.ts';
import { stopGatewaysOfOtherRoots } from '../gateway/index.ts';
import {
  adoptUpgradeRootOwner,
  enforceRootSessionConsistency,
  otherKnownRoots,
  type RootExit,
  stopOwnedDebugBrowsers,
} from '../root-switch/index.ts';
import { getRootState } from '../roots/index.ts';
import type { StageLog } from './stages.ts';

/** The first steps of a start: root and login agree, and nothing of another root runs. "ended": the start stops here. */
export async function settleRoot(
  exit: RootExit,
  stages: StageLog,
  quitting: () => boolean,
): Promise<'open' | 'recovery' | 'ended'> {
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

  stages.enter('consistency-enter');
  const leaving = await enforceRootSessionConsistency(exit);
  stages.enter('consistency-return');
  if (leaving) stages.note('consistency-skip');
  if (leaving || quitting()) return 'ended';
  if (getRootState()?.recoveryReason) return 'recovery';

  adoptUpgradeRootOwner(loadSessionAccountId());
  await sweep('gateway-cleanup', 'Gateway', async () => {
    const { signalled, survivors } = await stopGatewaysOfOtherRoots(otherKnownRoots());
    if (survivors > 0) console.warn('[MAIN BOOT] Gateway cleanup incomplete', { signalled, unverified: survivors });
  });
  if (quitting()) return 'ended';
  await sweep('browser-cleanup', 'Browser', async () => {
    const result = await stopOwnedDebugBrowsers(otherKnownRoots());
    if (result.clean) console.info('[MAIN BOOT] Browser cleanup', result);
    else console.warn('[MAIN BOOT] Browser cleanup incomplete', result);
  });
  if (quitting()) return 'ended';
  return getRootState()?.upgradeAdoptionPending ? 'recovery' : 'open';
}
