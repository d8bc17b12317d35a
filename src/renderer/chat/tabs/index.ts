export { ChatTabBar } from './bar/chat-tab-bar.tsx';
export { ChatPane } from './chat-pane.tsx';
export { MARK_WORDS } from './labels.ts';
export { MarkSign } from './mark.tsx';
export { ChatNews } from './news.tsx';
export { RestoreBanner } from './restore-banner.tsx';
export { createChatTabs } from './tabs.ts';
export type { HistoryConnection } from './types.ts';
export { useChatTabs } from './use-chat-tabs.ts';
