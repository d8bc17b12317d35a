/** Moves the application between data roots, and keeps each root and its login in agreement. */
import type { App } from '../../platform/types.ts';
import { isRelaunchPending } from '../accounts/index.ts';
import type { Dashboards } from '../dashboard/index.ts';
import { whenGatewayStartsEnded } from '../gateway/index.ts';
import { retirementParts } from './retirement/parts.ts';
import { retireRootRuntimes } from './retirement/retire.ts';
import type { RootExit } from './switch-deps.ts';

/** Time for the page to get its answer, and to say what is about to happen. */
const RELAUNCH_DELAY_MS = 400;

export function createRootExit(app: Pick<App, 'relaunch' | 'quit'>, dashboards: Dashboards): RootExit {
  return {
    async retireRuntimes(onPortConflict) {
      // A sign-out can't be refused for a gateway on its way up, and the next launch would find no record of that one.
      // Its start gives up, and ends the process.
      if (isRelaunchPending()) await whenGatewayStartsEnded();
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
