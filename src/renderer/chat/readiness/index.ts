export { readManagedRelayFlag, useManagedRelayFlag } from './managed-relay.ts';
export {
  signalChatReadinessInvalidated,
  subscribeChatReadinessInvalidation,
} from './signals.ts';
export { type ChatReadinessResult, useChatReadiness } from './use-chat-readiness.ts';
