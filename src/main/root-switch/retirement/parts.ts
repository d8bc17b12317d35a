import { accountTransitionBlocked } from '../../accounts/index.ts';
import { deleteSavedRelayToken, forgetRelayToken } from '../../cloud/index.ts';
import { type Dashboards, endRootWork } from '../../dashboard/index.ts';
import {
  gatewayRootRetirementState,
  listRootRetirementGatewayProfiles,
  stopGatewayAndWaitResult,
} from '../../gateway/index.ts';
import { stopOffice } from '../../office/index.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { stopOwnedDebugBrowsers } from './browsers/index.ts';
import type { RetirementParts } from './retire.ts';

const GATEWAY_STOP_MS = 10_000;
const POLL_MS = 100;

/** The owners of everything that runs under the active root. */
export const retirementParts = (dashboards: Dashboards): RetirementParts => ({
  deleteSavedRelayToken,
  forgetRelayToken,
  gatewayProfiles: listRootRetirementGatewayProfiles,
  gatewayState: gatewayRootRetirementState,
  stopGateway: (profile) => stopGatewayAndWaitResult(profile, GATEWAY_STOP_MS, POLL_MS),
  stopDashboards: () => dashboards.stopDashboardAndKillWorkers({ kind: 'all' }),
  stopCommands: endRootWork,
  // Whoever only needs the engines at rest stays in the root, and keeps the office.
  stopOffice: async () => (accountTransitionBlocked() ? stopOffice() : { clean: true }),
  stopBrowsers: () => stopOwnedDebugBrowsers([enginePaths.OSTREL_HOME]),
});
