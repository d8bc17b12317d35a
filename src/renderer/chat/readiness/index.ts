export { readManagedRelayFlag, useManagedRelayFlag } from './managed-relay.ts';
export {
  CHAT_READINESS_INVALIDATED_EVENT,
  signalChatReadinessInvalidated,
  subscribeChatReadinessInvalidation,
} from './signals.ts';
export { type ChatReadinessResult, useChatReadiness } from './use-chat-readiness.ts';
