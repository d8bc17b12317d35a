/**
 * Moves the application between data roots, and keeps each root and its login in agreement.
 *
 * - Nobody else leaves a root. What runs in it ends first, provably unless the root may not be used any more.
 * - What runs with the root's keys is ended in `retirement/parts.ts`, or carries `markRootWork`.
 */
import type { App } from '../../platform/types.ts';
import type { Dashboards } from '../dashboard/index.ts';
import { whenGatewaysGiveWay } from '../gateway/index.ts';
import { retirementParts } from './retirement/parts.ts';
import { retireRootRuntimes } from './retirement/retire.ts';
import type { RootExit } from './switch-deps.ts';

/** Time for the page to get its answer, and to say what is about to happen. */
const RELAUNCH_DELAY_MS = 400;

export function createRootExit(app: Pick<App, 'relaunch' | 'quit'>, dashboards: Dashboards): RootExit {
  return {
    async retireRuntimes(onPortConflict) {
      // Nobody is kept from signing in or out by a gateway that hangs at its start.
      await whenGatewaysGiveWay();
      return retireRootRuntimes(retirementParts(dashboards), onPortConflict);
    },
    relaunch() {
      setTimeout(() => {
        app.relaunch();
        app.quit();
      }, RELAUNCH_DELAY_MS);
    },
  };
}

export { adoptUpgradeRootOwner, restartPendingUpgrade } from './adoption.ts';
export { enforceRootSessionConsistency } from './consistency.ts';
export { pointerTo, requireRootState, rootMetadataTransaction } from './metadata.ts';
export { otherKnownRoots } from './other-roots.ts';
export { completePendingRootBind } from './pending-bind.ts';
export { recoveryGuest, recoveryRestart } from './recovery.ts';
export { stopOwnedDebugBrowsers } from './retirement/browsers/index.ts';
export {
  commitAuthenticatedSession,
  commitAuthenticatedSessionAndRestart,
  type LegacySessionSnapshot,
  type RootSteps,
} from './session-commit.ts';
export { createSwitchDeps, type RootExit } from './switch-deps.ts';
export { switchToAccountRoot, switchToOrgRoot } from './transitions.ts';
