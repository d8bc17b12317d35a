import type { gatewayChannels } from '../../bridge/channels/gateway.ts';
import type { Handlers } from '../../bridge/index.ts';
import type { RuntimeCredentialIdentity } from '../cloud/index.ts';
import { resolveGatewayProfile } from '../engine-files/index.ts';
import { isRemoteMode, isRemoteOnlyMode } from '../engine-state/index.ts';
import { runtimeRouteOwnershipEvidence } from './route-ownership.ts';

export interface GatewayHandlersDeps {
  /** What the profile's running dashboard server was given. */
  dashboardRuntimeIdentity(profile: string): RuntimeCredentialIdentity | undefined;
}

export const createGatewayHandlers = ({ dashboardRuntimeIdentity }: GatewayHandlersDeps) =>
  ({
    'get-runtime-route-ownership-evidence': (profile, route) =>
      runtimeRouteOwnershipEvidence(resolveGatewayProfile(profile), route, dashboardRuntimeIdentity),
    'is-remote-mode': isRemoteMode,
    'is-remote-only-mode': isRemoteOnlyMode,
  }) satisfies Handlers<typeof gatewayChannels>;
