export { ToolDisclosureProvider } from './disclosure.tsx';
export { MessageList } from './message-list.tsx';
export { type ChatScrollPosition, useChatScroll } from './use-chat-scroll.ts';
