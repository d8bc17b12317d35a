import type { ChatAttachment } from './attachment.ts';
import type { ChatChoices } from './open-tab.ts';

/** Where a message stands among the questions of its conversation, if it has arrived there. */
export interface MessagePlace {
  /** The id of the last question that the page had read from the store; 0 for none. */
  after: number;
  /** How many messages with the same words the engine has taken since. */
  taken: number;
  /** Of a new chat: conversations that the window knew already, which can't be its own. */
  known: readonly string[];
}

/** A message that the user sent, and that the engine may not have yet. */
export interface SentMessage {
  id: string;
  /** The tab in which it was sent: messages of a new chat belong together by it. */
  runId: string;
  profile: string;
  /** The conversation's stored id; null until the engine has named one. */
  sessionId: string | null;
  /** Unix seconds. */
  sentAt: number;
  /** What the user wrote. */
  text: string;
  /** What the engine gets, where that is a prompt made of it. */
  prompt?: string;
  place: MessagePlace;
  /** A new chat has them nowhere else. */
  choices?: ChatChoices;
  /** The engine may have it: as a prompt of its own, or as a further word to a running turn. */
  hasLeft?: 'alone' | 'into-turn';
  /** It was proved not to have arrived, and stands in the field again. */
  isBack?: true;
}

/** One that only the page's own storage holds. */
export interface UnreadMessage extends SentMessage {
  /** Where the engine runs that it was sent to. Missing when the page hadn't learnt that yet. */
  engine?: string;
}

export interface KeptMessage extends SentMessage {
  attachments: readonly ChatAttachment[];
}
