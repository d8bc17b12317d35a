import type { gatewayChannels } from '../../bridge/channels/gateway.ts';
import type { Served } from '../../bridge/index.ts';
import { GATEWAY_STILL_STARTING, type GatewayStartResult } from '../../shared/engine/gateway.ts';
import type { RuntimeCredentialIdentity } from '../cloud/index.ts';
import { isRemoteMode, isRemoteOnlyMode } from '../engine-state/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import type { Gateways } from './gateways.ts';
import { runtimeRouteOwnershipEvidence } from './route-ownership.ts';

export interface GatewayHandlersDeps {
  /** What the profile's running dashboard server was given. */
  dashboardRuntimeIdentity(profile: string): RuntimeCredentialIdentity | undefined;
  /** Ends the scheduled tasks that don't run in the gateway itself; false when one goes on. */
  endRuns(profile: string): Promise<boolean>;
}

const ON_THE_REMOTE_HOST =
  'Remote mode points at an already-running Quorvel server. Start or restart the gateway on that remote host.';

export function createHandlers(gateways: Gateways, { dashboardRuntimeIdentity, endRuns }: GatewayHandlersDeps) {
  async function start(profile: string): Promise<GatewayStartResult> {
    let result = await gateways.startGatewayDetailed(profile);
    if (!result.success && (await gateways.endStrandedGateway(profile)))
      result = await gateways.startGatewayDetailed(profile);
    if (!result.success) gateways.askedInVain(profile, result);
    return result;
  }

  async function restart(profile: string): Promise<GatewayStartResult> {
    if (await gateways.restartGateway(profile)) return { success: true, running: true };
    if (await gateways.endStrandedGateway(profile)) return gateways.startGatewayDetailed(profile);
    return { success: false, running: false };
  }

  return {
    everywhere: {
      'get-runtime-route-ownership-evidence': (profile, route) =>
        runtimeRouteOwnershipEvidence(profileOrActive(profile), route, dashboardRuntimeIdentity),
      'is-remote-mode': isRemoteMode,
      'is-remote-only-mode': isRemoteOnlyMode,
    },
    local: {
      'start-gateway'(asked) {
        const profile = profileOrActive(asked);
        gateways.wantGateway(profile);
        return gateways.answerInTime(profile, start(profile));
      },
      async 'restart-gateway'(asked) {
        const profile = profileOrActive(asked);
        gateways.wantGateway(profile);
        const { success, error } = await gateways.answerInTime(profile, restart(profile));
        return success || error === GATEWAY_STILL_STARTING;
      },
      async 'stop-gateway'(profile) {
        const ended = await Promise.all([gateways.stopGatewayForGood(profile), endRuns(profileOrActive(profile))]);
        return ended.every(Boolean);
      },
      'gateway-status': (profile) => gateways.isGatewayRunning(profile),
      'is-gateway-stopped': (profile) => gateways.isGatewayStopped(profile),
    },
    http: {
      'start-gateway': () => ({ success: false, running: false, error: ON_THE_REMOTE_HOST }),
      'restart-gateway': () => false,
      'stop-gateway': () => true,
      'gateway-status': (profile) => gateways.isGatewayRunning(profile),
    },
  } satisfies Served<typeof gatewayChannels>;
}
