import type { createDashboards } from '../dashboard/index.ts';
import {
  backendInstallExclusivityResult,
  hasTrackedGatewayForInstall,
  listLocalGatewayProfiles,
  stopGatewayAndWaitResult,
} from '../gateway/index.ts';
import type { EngineRuntimes } from '../install/index.ts';
import { bootstrapFirstInstallModel } from '../profiles/index.ts';

const GATEWAY_STOP_MS = 10_000;
const POLL_MS = 100;

/** The owners of the engine's processes, as the installation needs them. */
export function engineRuntimes(dashboards: ReturnType<typeof createDashboards>): EngineRuntimes {
  return {
    exclusive: backendInstallExclusivityResult,
    stopDashboards: (profile) =>
      dashboards.stopDashboardAndKillWorkers(profile ? { kind: 'profile', profile } : { kind: 'all' }),
    startAfterReplacement: (current) => {
      // This server stays in service, and at the start there was no engine to prepare the profiles for.
      void bootstrapFirstInstallModel();
      return dashboards.startDashboardAfterBackendReplacement(current);
    },
    gatewayProfiles,
    async stopGateway(profile) {
      const options = { forInstall: true };
      const { clean, cause } = await stopGatewayAndWaitResult(profile, GATEWAY_STOP_MS, POLL_MS, options);
      return { clean, cause: cause === 'retired' ? 'retirement-unverified' : cause };
    },
  };
}

function gatewayProfiles(): { profiles: string[]; complete: boolean } {
  let complete = true;
  const all = listLocalGatewayProfiles(true, () => {
    complete = false;
  });
  const profiles = all.filter((profile) => {
    try {
      return hasTrackedGatewayForInstall(profile);
    } catch {
      complete = false; // it may have one, so it is asked to stop
      return true;
    }
  });
  return { profiles, complete };
}
