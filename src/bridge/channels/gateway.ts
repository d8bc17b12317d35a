import type { RemoteChatTransport } from '../../shared/engine/connection.ts';
import type { GatewayStartResult } from '../../shared/engine/gateway.ts';
import type { RemoteFinding } from '../../shared/engine/remote-failure.ts';
import type { OwnershipRoute, RouteOwnershipEvidence } from '../../shared/models/route-ownership.ts';
import { call } from '../channel.ts';

export const gatewayChannels = {
  'get-runtime-route-ownership-evidence': call<
    [profile: string | undefined, route: OwnershipRoute],
    RouteOwnershipEvidence
  >(),
  'is-remote-mode': call<[], boolean>(),
  'is-remote-only-mode': call<[], boolean>(),
  'is-ssh-tunnel-active': call<[], boolean>(),
  'stop-ssh-tunnel': call<[], boolean>(),
  /** Without a key the saved one of that same address is used. */
  'test-remote-connection': call<[address: string, apiKey?: string, transport?: RemoteChatTransport], boolean>(),
  /** Looks closer than the test: is it an engine, and does it take the key? Null when all is well. */
  'inspect-remote-connection': call<
    [address: string, apiKey?: string, transport?: RemoteChatTransport],
    RemoteFinding | null
  >(),
  /** Without a profile the engine's active one is meant, which a tab of another profile doesn't change. */
  'start-gateway': call<[profile?: string], GatewayStartResult>(),
  'stop-gateway': call<[profile?: string], boolean>(),
  'gateway-status': call<[profile?: string], boolean>(),
  /** Whether it needs the user to start it. One that Quorvel itself starts or restarts isn't running, nor stopped. */
  'is-gateway-stopped': call<[profile?: string], boolean>(),
  'restart-gateway': call<[profile?: string], boolean>(),
};
