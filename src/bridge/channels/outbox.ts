import type { ChatAttachment } from '../../shared/chat/attachment.ts';
import type { KeptMessage, SentMessage, UnreadMessage } from '../../shared/chat/sent-message.ts';
import { call } from '../channel.ts';

/** Messages between the user's Enter and the engine, kept where neither the page's end nor Quorvel's loses them. */
export const outboxChannels = {
  /** Keeps it, or its changed words. Its files follow by themselves, so that the words needn't wait for them. */
  'keep-message': call<[message: SentMessage]>(),
  'keep-message-files': call<[id: string, files: readonly ChatAttachment[]]>(),
  /** They are the engine's, or the user gave them up. */
  'release-messages': call<[ids: readonly string[]]>(),
  /**
   * What pages that are gone sent to the present engine, with those that only the page's own storage holds. It is the
   * asking page's from then on, until that releases it.
   */
  'take-over-messages': call<[unread: readonly UnreadMessage[]], KeptMessage[]>(),
};
