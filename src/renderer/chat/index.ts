/** The chat: its tabs, and a page for each. The window around it owns profile, connection and navigation. */
export type { ConnectionScope, DraftBinding } from './drafts/index.ts';
export { type ChatRun, loadingSessionIds } from './runs/index.ts';
export {
  ChatPane,
  type ChatPaneProps,
  ChatTabBar,
  type ChatTabs,
  type ChatTabsDeps,
  createChatTabs,
  type HistoryConnection,
  RestoreBanner,
  type SessionMetadata,
  useChatTabs,
} from './tabs/index.ts';
export type { LocalBackendFailure } from './transport/index.ts';
