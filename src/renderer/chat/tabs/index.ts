/**
 * The chat's tabs, and what is said of those that aren't in front.
 *
 * - A tab belongs to an engine, which has the same name whenever it is connected again, also with another key.
 * - `attention.ts` says what waits for the user. Cards and answers have no live region of their own.
 * - The keys belong to the message while a chat is in front (`stray-keys.ts`): a new control needs no focus rule.
 */
export { ChatTabBar } from './bar/chat-tab-bar.tsx';
export { ChatPane } from './chat-pane.tsx';
export { MARK_WORDS } from './labels.ts';
export { MarkSign } from './mark.tsx';
export { ChatNews } from './news.tsx';
export { RestoreBanner } from './restore-banner.tsx';
export { createChatTabs } from './tabs.ts';
export type { HistoryConnection } from './types.ts';
export { useChatTabs } from './use-chat-tabs.ts';
