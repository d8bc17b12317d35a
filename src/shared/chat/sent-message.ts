import type { ChatAttachment } from './attachment.ts';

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
}

export interface KeptMessage extends SentMessage {
  attachments: readonly ChatAttachment[];
}
