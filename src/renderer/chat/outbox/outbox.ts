import type { KeptMessage } from '../../../shared/chat/sent-message.ts';
import type { ChatAttachment, ChatTurn } from '../rows/index.ts';

/** What was sent, in the user's words, and as the prompt that was made of them. */
export interface Sending {
  text: string;
  prompt?: string | undefined;
  attachments: readonly ChatAttachment[];
}

interface Kept extends Sending {
  sentAt: number;
  /** Whose end decides; none while the message waits. */
  turn?: ChatTurn;
}

/** The chat that a message belongs to, as it is now. */
interface Place {
  profile: string;
  sessionId: string | null;
}

export type Outbox = ReturnType<typeof createOutbox>;

/**
 * Keeps each message of one tab outside the page, from Enter until the engine has stored it, so that whatever ends
 * meanwhile doesn't take it along. Nothing waits for that: a message that can't be kept goes out all the same.
 */
export function createOutbox(runId: string, place: () => Place) {
  const kept = new Map<string, Kept>();

  function write(id: string, { text, prompt, sentAt }: Kept): void {
    const message = { id, runId, ...place(), sentAt, text, ...(prompt !== undefined && { prompt }) };
    window.ostrelAPI.keepMessage(message).catch(report);
  }

  function release(ids: readonly string[]): void {
    const known = ids.filter((id) => kept.delete(id));
    if (known.length > 0) window.ostrelAPI.releaseMessages(known).catch(report);
  }

  return {
    /** From Enter on, and again when it comes back to wait for its turn. */
    keep(id: string, { text, prompt, attachments }: Sending): void {
      const before = kept.get(id);
      const message = { sentAt: before?.sentAt ?? Date.now() / 1000, text, prompt, attachments };
      kept.set(id, message);
      if (before?.text === text && before.prompt === prompt) return;
      write(id, message);
      // Behind the message's own first steps: pictures take their time.
      if (!before && attachments.length > 0)
        queueMicrotask(() => window.ostrelAPI.keepMessageFiles(id, attachments).catch(report));
    },

    /** The turn that carries the message. Once the engine has begun it, the message is in its store. */
    carry(id: string, turn: ChatTurn): void {
      const message = kept.get(id);
      if (!message) return;
      message.turn = turn;
      turn.onTaken = () => release([id]);
    },

    /** The running turn took it as a further word: with its good end, that is stored as well. None: it is so already. */
    join(id: string, turn: ChatTurn | null): void {
      const message = kept.get(id);
      if (!turn || turn.status === 'completed') release([id]);
      else if (message) message.turn = turn;
    },

    /** Its sending is over. What no turn carries was no message, or stands in the field. */
    sent(id: string): void {
      if (!kept.get(id)?.turn) release([id]);
    },

    release: (id: string): void => release([id]),

    /** A turn has ended. */
    releaseEnded: (): void => release([...kept].flatMap(([id, { turn }]) => (turn?.status === 'completed' ? id : []))),

    /**
     * The user goes on, or has emptied the field: what failed or came back before was seen. It goes only once this step
     * has kept what it sends, which may be the very same words.
     */
    releaseSeen(): void {
      queueMicrotask(() =>
        release([...kept].flatMap(([id, { turn }]) => (turn && turn.status !== 'running' ? id : []))),
      );
    },

    releaseAll: (): void => release([...kept.keys()]),

    /** The engine has named the conversation, or it goes on under another name. */
    moved(): void {
      for (const [id, message] of kept) write(id, message);
    },

    /** Messages of an earlier page that stand in this tab's field. */
    adopt(messages: readonly KeptMessage[]): void {
      for (const { id, sentAt, text, prompt, attachments } of messages) {
        kept.set(id, { sentAt, text, prompt, attachments, turn: RETURNED });
      }
    },

    /** Whether such messages stand there still. */
    holdsReturned: (): boolean => [...kept.values()].some(({ turn }) => turn === RETURNED),
  };
}

const RETURNED: ChatTurn = { turnId: '', userId: '', startIndex: 0, status: 'failed' };

const report = (error: unknown): void => console.warn('[chat] a message could not be kept', error);
