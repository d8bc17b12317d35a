/*
 * Gathers the handlers that answer for an engine reached over HTTP. Status, home and version are
 * handled here, while the session and model handlers come from their own factories and are spread
 * into the same object. The handlers defined here resolve their target from the profile at each
 * call, not when the object is made. The media reader stands apart because it isn't bound to a
 * channel.
 */
import type { chatChannels } from '../../../bridge/channels/chat.ts';
import type { engineFilesChannels } from '../../../bridge/channels/engine-files.ts';
import type { installChannels } from '../../../bridge/channels/install.ts';
import type { Handlers } from '../../../bridge/index.ts';
import type { DashboardStatus } from '../../../shared/dashboard/status.ts';
import { normaliseRemoteUrl } from '../../../shared/engine/remote-url.ts';
import type { PassThrough } from '../chat/pass-through.ts';
import { farDashboardStatus, notRunning } from '../chat/probe.ts';
import { RemoteError } from '../failure.ts';
import type { ModelChangeDeps } from '../model-change.ts';
import { remoteReadMediaAsDataUrl } from './media.ts';
import { createModelHandlers } from './models/handlers.ts';
import { createSessionHandlers } from './sessions/handlers.ts';
import { createRemoteSnapshots } from './sessions/snapshots.ts';
import { remoteGetOstrelHome, remoteGetOstrelVersion } from './status.ts';
import { httpTarget } from './target.ts';

/** All that an engine behind an address answers for. */
export function createHttpHandlers(passThrough: PassThrough, deps: ModelChangeDeps) {
  /** Nothing is started: the engine runs there, or it doesn't. */
  async function dashboardStatus(profile?: string): Promise<DashboardStatus> {
    const config = httpTarget(profile);
    // Tested before address and key, so the legacy transport is reported as disabled even when
    // neither of them is filled in.
    if (config.remoteChatTransport === 'legacy') return notRunning(new RemoteError('dashboard-disabled'), false);
    // A key of nothing but blanks counts as none. Either lack ends here, before the engine is
    // probed.
    if (!normaliseRemoteUrl(config.remoteUrl) || !config.apiKey.trim()) {
      return notRunning(new RemoteError('dashboard-unconfigured'));
    }
    return farDashboardStatus(passThrough, { config, mode: 'remote', current: deps.captureContext() });
  }

  // Always the default profile's target. Reading and refreshing share this function, so both take
  // the same path.
  const version = () => remoteGetOstrelVersion(httpTarget('default'));
  const engine = {
    'start-dashboard': dashboardStatus,
    'dashboard-status': dashboardStatus,
    'get-quorvel-home': (profile) => remoteGetOstrelHome(httpTarget(profile)),
    'get-quorvel-version': version,
    'refresh-quorvel-version': version,
  } satisfies Handlers<typeof chatChannels & typeof engineFilesChannels & typeof installChannels>;

  return {
    ...engine,
    ...createSessionHandlers(createRemoteSnapshots(), deps.captureContext),
    ...createModelHandlers(deps),
  };
}

/** A file that an answer names, from the engine's machine. The legacy road has no way to one. */
export async function readHttpMedia(path: string): Promise<string | null> {
  const { remoteUrl, apiKey, remoteChatTransport } = httpTarget();
  // Only address and key go along, so the media request carries neither profile nor transport.
  return remoteChatTransport === 'legacy' ? null : remoteReadMediaAsDataUrl({ remoteUrl, apiKey }, path);
}
