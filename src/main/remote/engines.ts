import type { gatewayChannels } from '../../bridge/channels/gateway.ts';
import type { Handlers } from '../../bridge/index.ts';
import { normalizeRemoteChatTransport } from '../../shared/engine/connection.ts';
import { engineAtAddress } from '../../shared/engine/remote-url.ts';
import { getConnectionConfig } from '../engine-files/index.ts';
import { enginePlace } from '../engine-state/index.ts';
import { followProxy } from '../network/index.ts';
import { createPassThrough } from './chat/pass-through.ts';
import { createHttpHandlers, readHttpMedia } from './http/handlers.ts';
import { inspectRemoteConnection } from './http/inspect.ts';
import { closeSshLine, leaveFormerSshHost } from './ssh/current.ts';
import { createSshHandlers, readSshMedia, type SshDeps, sshLineHandlers } from './ssh/handlers.ts';
import { savedKey, testRemoteConnection } from './test-connection.ts';

export function createRemoteEngines(deps: SshDeps) {
  const passThrough = createPassThrough();
  /** The engine to which the pass-through was last known to lead. */
  let engine: string | undefined;

  function engineNow(): string {
    const { mode, remoteUrl, apiKey, ssh } = getConnectionConfig();
    return JSON.stringify(mode === 'ssh' ? [mode, ssh] : [mode, engineAtAddress(remoteUrl), apiKey]);
  }

  function captureContext(): () => boolean {
    engine ??= engineNow();
    return deps.captureContext();
  }

  // The desktop may not have said yet, or not any more, which hosts its proxy must not hear of.
  const everywhere = {
    'test-remote-connection': async (address, apiKey, transport) => {
      await followProxy();
      return testRemoteConnection(getConnectionConfig, address, apiKey, transport);
    },
    'inspect-remote-connection': async (remoteUrl, apiKey, transport) => {
      await followProxy();
      return inspectRemoteConnection({
        remoteUrl,
        apiKey: apiKey ?? savedKey(remoteUrl, getConnectionConfig()),
        remoteChatTransport: normalizeRemoteChatTransport(transport),
      });
    },
  } satisfies Handlers<typeof gatewayChannels>;

  return {
    handlers: {
      everywhere: { ...everywhere, ...sshLineHandlers },
      http: createHttpHandlers(passThrough, { ...deps, captureContext }),
      ssh: createSshHandlers(passThrough, { ...deps, captureContext }),
    },

    /** A file of the engine's machine as a data URL; null also when the engine runs here. */
    async readMedia(path: string): Promise<string | null> {
      if (enginePlace() === 'ssh') return readSshMedia(path).catch(() => null); // Without a line there is no file.
      return enginePlace() === 'http' ? readHttpMedia(path) : null;
    },

    /** No chat goes on with an engine that the user has left. A change of preference cuts none. */
    connectionSaved(): void {
      if (engine !== engineNow()) passThrough.closeAll();
      engine = engineNow();
      leaveFormerSshHost();
    },

    closeChats(): void {
      passThrough.closeAll();
      closeSshLine();
    },
  };
}
