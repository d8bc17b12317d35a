import type { SessionModelOverride } from '../models/session-route.ts';

/** What the user chose for a chat that isn't stored yet. */
export interface ChatChoices {
  route?: SessionModelOverride | null;
  folder?: string | null;
}

/** A chat tab as another page opens it again. */
export interface OpenTab {
  profile: string;
  /** The conversation's stored id; null for a new chat. */
  sessionId: string | null;
  title?: string;
  /** Seconds since 1970. */
  startedAt?: number;
  /** Last part of the context folder's path. */
  project?: string;
  /** The messenger in which it goes on, too. */
  messenger?: string;
  /** The page died while it was at work here. */
  cutOff?: boolean;
  active?: true;
  /** What was typed there, and not sent. */
  draft?: string;
  /** Messages that were sent and came back there, which are kept elsewhere too: the draft has their words. */
  returned?: string[];
  /** The names of the files that were attached to it. They themselves are kept nowhere. */
  files?: string[];
  choices?: ChatChoices;
}
