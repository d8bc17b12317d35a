import type { LegacyAnswer, LegacySend, RedirectOutcome } from '../../shared/chat/legacy-road.ts';
import type { SecretRequest } from '../../shared/chat/secret-request.ts';
import type { DashboardStatus, DesktopFirstSubmitClaim } from '../../shared/dashboard/status.ts';
import type { ConnectionMode, RemoteChatTransport } from '../../shared/engine/connection.ts';
import type { ModelRoute } from '../../shared/models/model-route.ts';
import { call } from '../channel.ts';

export const chatChannels = {
  /** Settles when the turn has ended, after its last event. */
  'send-message': call<LegacySend, LegacyAnswer>(),
  /** With a turn id: stops that turn for a closing tab, and answers whether it ended cleanly. */
  'abort-chat': call<[runId?: string, closeTurnId?: string], boolean | undefined>(),
  'redirect-chat': call<[request: { runId: string; text: string }], RedirectOutcome>(),
  /** False when no such question waits. */
  'clarify-respond': call<[reply: { requestId: string; answer: string }], boolean>(),
  /** Asks the user in a window of its own. Empty when they close it. */
  'prompt-secret': call<[request: SecretRequest], string>(),
  /** Starts nothing. */
  'dashboard-status': call<[profile?: string], DashboardStatus>(),
  /** Null when no proof can be given: the prompt is then sent without one. */
  'desktop-first-submit-proof': call<[claim: DesktopFirstSubmitClaim], string | null>(),
  'start-dashboard': call<[profile?: string, modelOverride?: ModelRoute, storedSessionId?: string], DashboardStatus>(),
  /** False when the server or something that it started is still running. */
  'stop-dashboard': call<[profile?: string], boolean>(),
  /** No key, or its mask, keeps the one stored for this address; an empty one removes it. */
  'set-connection-config': call<[mode: ConnectionMode, remoteUrl: string, apiKey?: string], true>(),
  'set-connection-chat-transports': call<[remote: RemoteChatTransport, ssh: RemoteChatTransport], true>(),
  'set-ssh-config': call<
    [host: string, port: number, username: string, keyPath: string, remotePort: number, localPort: number],
    true
  >(),
  'start-ssh-tunnel': call<[], boolean>(),
};
