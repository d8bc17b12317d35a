import type { OstrelApi } from '../../../bridge/index.ts';
import { all, type Off, onWindowEvent } from '../subscriptions.ts';

export const CHAT_READINESS_INVALIDATED_EVENT = 'chat-readiness:invalidated';

/** Says that whether chats can run may have changed. Everyone who cares asks anew. */
export function signalChatReadinessInvalidated(): void {
  window.dispatchEvent(new Event(CHAT_READINESS_INVALIDATED_EVENT));
}

export function subscribeChatReadinessInvalidation(
  bridge: Pick<OstrelApi, 'onChatReadinessInvalidated'>,
  refresh: () => void,
): Off {
  return all(onWindowEvent(CHAT_READINESS_INVALIDATED_EVENT, refresh), bridge.onChatReadinessInvalidated(refresh));
}
