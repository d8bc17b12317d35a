import type { gatewayChannels } from '../../bridge/channels/gateway.ts';
import type { Handlers } from '../../bridge/index.ts';
import { getConnectionConfig } from '../engine-files/index.ts';
import { testRemoteConnection } from './test-connection.ts';

/** Answers the page's channels about engines on other machines. */
export const remoteHandlers = {
  'test-remote-connection': (address, apiKey, transport) =>
    testRemoteConnection(getConnectionConfig, address, apiKey, transport),
} satisfies Handlers<typeof gatewayChannels>;
