/*
 * Types the other direction, from the main process to the page. `Events` gives each channel its
 * payload tuple, and `SendEvent` checks what is sent against it. `subscriptions` pairs a page
 * method with a channel, and `Subscriptions` turns those pairs into signatures, so a payload is
 * written down once and both ends follow it. Of these only `subscriptions` exists at run time.
 * `satisfies` refuses a channel that `Events` lacks, but not the reverse: an event without a line
 * there can be sent, yet the page gets no method for it.
 */
import type { Off } from '../../platform/types.ts';
import type { LegacyQuestion, LegacyUsage } from '../../shared/chat/legacy-road.ts';
import type { ChatToolEvent } from '../../shared/chat/tool-event.ts';
import type { BackendSelfCheck } from '../../shared/engine/diagnostics.ts';
import type { BackendUpdateStatus } from '../../shared/engine/update.ts';
import type { WeixinQrEvent } from '../../shared/messaging/records.ts';
import type { KavrinSetupProgress } from '../../shared/office.ts';
import type { InstallProgress } from './install.ts';

/** What the main process tells the page: the payload of each event channel. */
export interface Events {
  'root-context-invalidated': [];
  'relay-managed-login-required-changed': [required: boolean];
  'backend-self-check-changed': [record: BackendSelfCheck];
  'chat-readiness-invalidated': [];
  'model-library-changed': [change?: { defaultProfile?: string; initialDefaultProfile?: string }];
  'connection-config-changed': [config: unknown];
  'announcement-show': [announcement: unknown];
  'worktree-directory-changed': [];
  'update-available': [update: { version: string; releaseNotes: string }];
  'update-download-progress': [progress: { percent: number }];
  'update-downloaded': [];
  'update-error': [message: string];
  /** What was chosen in a file's menu couldn't be done. */
  'media-failed': [wish: 'open' | 'save', name: string];
  'menu-new-chat': [];
  'menu-close-tab': [];
  'menu-search-sessions': [];
  'ssh-model-route-new-sessions-only': [];
  'install-progress': [progress: InstallProgress];
  'oauth-login-progress': [output: string];
  'backend-update': [status: BackendUpdateStatus | null];
  'backend-update-progress': [progress: InstallProgress];
  'chat-chunk': [runId: string, text: string];
  'chat-reasoning-chunk': [runId: string, text: string];
  'chat-session-started': [runId: string, sessionId: string];
  'chat-tool-progress': [runId: string, progress: string];
  'chat-tool-event': [runId: string, event: ChatToolEvent];
  'chat-usage': [runId: string, usage: LegacyUsage];
  'chat-clarify-request': [runId: string, question: LegacyQuestion];
  'chat-done': [runId: string, sessionId: string];
  'chat-error': [runId: string, message: string, detail?: { orgId?: string; turnId?: string }];
  'weixin-qr-status': [status: WeixinQrEvent];
  'kavrin-setup-progress': [progress: KavrinSetupProgress];
  'context-menu-copy-chat': [];
  'context-menu-select-bubble': [];
}

/** Sends an event to the main window; false when there is none to hear it. */
export type SendEvent = <C extends keyof Events>(channel: C, ...payload: Events[C]) => boolean;

/** The page's subscription method for each event channel. */
export const subscriptions = {
  onRootContextInvalidated: 'root-context-invalidated',
  onRelayManagedLoginRequiredChanged: 'relay-managed-login-required-changed',
  onBackendSelfCheckChanged: 'backend-self-check-changed',
  onChatReadinessInvalidated: 'chat-readiness-invalidated',
  onModelLibraryChanged: 'model-library-changed',
  onConnectionConfigChanged: 'connection-config-changed',
  onAnnouncement: 'announcement-show',
  onDirectoryChanged: 'worktree-directory-changed',
  onUpdateAvailable: 'update-available',
  onUpdateDownloadProgress: 'update-download-progress',
  onUpdateDownloaded: 'update-downloaded',
  onUpdateError: 'update-error',
  onMediaFailed: 'media-failed',
  onMenuNewChat: 'menu-new-chat',
  onMenuCloseTab: 'menu-close-tab',
  onMenuSearchSessions: 'menu-search-sessions',
  onSshModelRouteNewSessionsOnly: 'ssh-model-route-new-sessions-only',
  onInstallProgress: 'install-progress',
  onOAuthLoginProgress: 'oauth-login-progress',
  onBackendUpdate: 'backend-update',
  onBackendUpdateProgress: 'backend-update-progress',
  onChatChunk: 'chat-chunk',
  onChatReasoningChunk: 'chat-reasoning-chunk',
  onChatSessionStarted: 'chat-session-started',
  onChatToolProgress: 'chat-tool-progress',
  onChatToolEvent: 'chat-tool-event',
  onChatUsage: 'chat-usage',
  onClarifyRequest: 'chat-clarify-request',
  onChatDone: 'chat-done',
  onChatError: 'chat-error',
  onWeixinQrStatus: 'weixin-qr-status',
  onKavrinSetupProgress: 'kavrin-setup-progress',
  onContextMenuCopyChat: 'context-menu-copy-chat',
  onContextMenuSelectBubble: 'context-menu-select-bubble',
} as const satisfies Record<string, keyof Events>;

/**
 * Goes from method to channel to payload. `onMediaFailed` stands for 'media-failed', whose tuple
 * is `[wish, name]`, so its callback gets 'open' or 'save' and then a string; for
 * `onUpdateDownloaded` the tuple is empty and the callback gets nothing. This needs the exact
 * channel names as types: a plain `string` couldn't index `Events`. `OstrelApi` takes these
 * methods in beside the requests, so a name must not clash with one there.
 */
export type Subscriptions = {
  /**
   * The method returns its `Off` directly, not as a promise as the request methods do. A callback
   * may take fewer parameters than the payload has, but an optional one can be undefined, such as
   * `detail` of `onChatError`. Events about a run carry its id first, so that a listener can tell
   * runs apart.
   */
  [Method in keyof typeof subscriptions]: (
    callback: (...payload: Events[(typeof subscriptions)[Method]]) => void,
  ) => Off;
};
