import type { BubbleMessage } from '../../conversation/index.ts';
import type { ChatView } from '../host.ts';

/** Ties a spoken message to the agent's answer, and tells of the answers to typed ones. */
export function createVoiceTurn(chat: () => ChatView, onReplyComplete: (reply: string) => void) {
  let pending: { baselineId?: string; end(reply: string | null): void } | undefined;
  let wasAtWork = false;
  let seenId = lastReply()?.id;

  function lastReply(): BubbleMessage | undefined {
    return chat().rows.findLast((row): row is BubbleMessage => !row.kind && row.role === 'agent' && !row.aside);
  }

  function end(reply: string | null): void {
    pending?.end(reply);
    pending = undefined;
  }

  /** After every change of the chat. */
  function follow(): void {
    const { busy, asking, sending } = chat();
    const ended = wasAtWork;
    // What the agent asks is answered by speaking, too.
    wasAtWork = (busy && !asking) || sending;
    if (wasAtWork) return;
    const reply = lastReply();
    const isNew = reply && reply.id !== (pending ? pending.baselineId : seenId);
    // Who stops an answer doesn't want to hear it.
    const text = isNew && !reply.interrupted ? reply.content : null;
    seenId = reply?.id;
    if (pending && (ended || isNew)) end(text);
    else if (ended && text) onReplyComplete(text);
  }

  return {
    follow,
    cancelPendingTurn: () => end(null),
    /** `sent` settles when the message has left, or waits in the queue. */
    awaitReply(sent: Promise<void>): Promise<string | null> {
      end(null);
      return new Promise((resolve, reject) => {
        const own = { baselineId: lastReply()?.id, end: resolve };
        pending = own;
        void sent.catch(reject).then(() => {
          if (pending !== own) return;
          // One that never ran, held back by an outage for instance, has no end to wait for.
          wasAtWork = true;
          follow();
        });
      });
    },
  };
}
