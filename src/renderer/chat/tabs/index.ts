export { ChatPane, type ChatPaneProps } from './chat-pane.tsx';
export { ChatTabBar } from './chat-tab-bar.tsx';
export { RestoreBanner } from './restore-banner.tsx';
export type { TabsView } from './state.ts';
export { type ChatTabs, createChatTabs } from './tabs.ts';
export type { ChatTabsDeps, HistoryConnection, RestoreRequest, SessionMetadata } from './types.ts';
export { useChatTabs } from './use-chat-tabs.ts';
