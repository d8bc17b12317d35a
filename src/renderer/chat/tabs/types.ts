import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import type { HistoryItem } from '../../../shared/history/items.ts';

/**
 * What session ids and stored history belong to. Every change of connection, data root or sign-in replaces the record,
 * so work that takes time compares the record itself.
 */
export interface HistoryConnection {
  readonly mode?: ConnectionMode;
  readonly epoch: number;
}

/** What the tabs need of the layout around them. */
export interface ChatTabsDeps {
  activeProfile(): string;
  setActiveProfile(profile: string): void;
  /** Shows the chat in the window. */
  showChat(): void;
  historyConnection(): HistoryConnection;
  readHistory(sessionId: string, profile: string): Promise<HistoryItem[]>;
}

/** The list row that a stored conversation was chosen from. */
export interface SessionMetadata {
  title?: string | null;
  /** Seconds since 1970. */
  startedAt?: number | null;
  contextFolder?: string | null;
}

/** History that is to be read: of a tab whose page was dropped, or of a conversation that gets a tab. */
export type RestoreRequest =
  { kind: 'run'; runId: string } | { kind: 'session'; sessionId: string; profile: string; metadata?: SessionMetadata };

export interface InputHandle {
  focus(): void;
}
