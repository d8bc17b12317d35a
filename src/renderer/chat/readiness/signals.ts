/*
 * Lets code in the window call for a new readiness check, and joins that signal with the bridge's
 * own under a single unsubscribe.
 */
import type { OstrelApi } from '../../../bridge/index.ts';
import { all, type Off, onWindowEvent, raise } from '../../window-events.ts';

export const signalChatReadinessInvalidated = () => void raise('chat-readiness:invalidated');

export function subscribeChatReadinessInvalidation(
  bridge: Pick<OstrelApi, 'onChatReadinessInvalidated'>,
  refresh: () => void,
): Off {
  return all(onWindowEvent('chat-readiness:invalidated', refresh), bridge.onChatReadinessInvalidated(refresh));
}
