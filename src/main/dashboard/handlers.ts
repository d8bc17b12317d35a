import { setTimeout as wait } from 'node:timers/promises';
import type { chatChannels } from '../../bridge/channels/chat.ts';
import type { Handlers } from '../../bridge/index.ts';
import type { AppWindow } from '../../platform/types.ts';
import { type ConnectionConfig, normalizeRemoteChatTransport } from '../../shared/engine/connection.ts';
import { managedRelayEnv } from '../cloud/index.ts';
import {
  getConnectionConfig,
  getModelConfig,
  resolveConnectionApiKeyUpdate,
  setConnectionConfig,
} from '../engine-files/index.ts';
import {
  isProfileRuntimeTransitioning,
  MODEL_ENVIRONMENT_TRANSITIONING,
  whenProfileRuntimeSettled,
} from '../engine-state/index.ts';
import { getSessionRouteRecord } from '../models/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import { captureRootLease } from '../roots/index.ts';
import type { Dashboards } from './dashboards.ts';
import { normalizeOverride, withStoredManagedRoute } from './model-override.ts';

/** Longer than a switch may take, also one that starts a gateway and a server on a slow computer. */
const SWITCH_WAIT_MS = 400_000;

interface DashboardHandlersDeps {
  dashboards: Dashboards;
  rootUnavailable(): boolean;
  getMainWindow(): AppWindow | null | undefined;
  /** The connection settings were saved: what is still on its way from the engine before belongs to another one. */
  connectionSaved(): void;
}

export function createDashboardHandlers({
  dashboards,
  rootUnavailable,
  getMainWindow,
  connectionSaved,
}: DashboardHandlersDeps) {
  function save(changes: Partial<ConnectionConfig>): true {
    setConnectionConfig({ ...getConnectionConfig(), ...changes });
    connectionSaved();
    return true;
  }

  const local = {
    'start-dashboard': async (profile, asked, storedSessionId) => {
      const id = storedSessionId?.trim();
      const stored = asked && id ? getSessionRouteRecord(id, profileOrActive(profile)) : null;
      const key = profileOrActive(profile);
      // A chat without a model of its own needs the relay's present token, too, if that is what the agent's model needs.
      const override = asked
        ? withStoredManagedRoute(normalizeOverride(asked), stored)
        : managedRelayEnv(key)
          ? getModelConfig(key)
          : undefined;
      const current = captureRootLease(rootUnavailable);
      // A message that is sent while the profile's model or keys change waits for that, and goes out after it.
      for (const end = Date.now() + SWITCH_WAIT_MS; ; ) {
        // Behind the change's own start in the queue, the refusal arrives when the change is just over.
        const wasHeld = isProfileRuntimeTransitioning(key);
        const status = await dashboards.startDashboard(profile, override, null, current);
        const isHeld =
          status.error === MODEL_ENVIRONMENT_TRANSITIONING && (wasHeld || isProfileRuntimeTransitioning(key));
        if (!isHeld || !current() || Date.now() >= end) return status;
        await Promise.race([whenProfileRuntimeSettled(key), wait(end - Date.now(), undefined, { ref: false })]);
      }
    },
    'dashboard-status': (profile) => dashboards.getDashboardStatus(profile),
    'desktop-first-submit-proof': {
      fromPage: ({ window }, claim) =>
        window === getMainWindow() ? dashboards.issueDesktopFirstSubmitProof(claim) : null,
    },
  } satisfies Handlers<typeof chatChannels>;

  const everywhere = {
    'stop-dashboard': (profile) => dashboards.stopDashboard(profile),
    'desktop-first-submit-proof': () => null,
    'set-connection-config': (mode, remoteUrl, key) => {
      const apiKey = resolveConnectionApiKeyUpdate(getConnectionConfig(), mode, remoteUrl, key);
      return save({ mode, remoteUrl, apiKey });
    },
    'set-connection-chat-transports': (remote, ssh) =>
      save({
        remoteChatTransport: normalizeRemoteChatTransport(remote),
        sshChatTransport: normalizeRemoteChatTransport(ssh),
      }),
    'set-ssh-config': (host, port, username, keyPath, remotePort, localPort) =>
      save({ mode: 'ssh', ssh: { host, port, username, keyPath, remotePort, localPort } }),
  } satisfies Handlers<typeof chatChannels>;

  const noTunnel = { 'start-ssh-tunnel': () => false };
  return { local: { ...local, ...noTunnel }, http: noTunnel, everywhere };
}
