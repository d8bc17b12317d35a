import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import type { HistoryCursor, HistorySlice } from '../../../shared/history/items.ts';
import type { BatchCloseMode, EngineName } from '../runs/index.ts';

/**
 * What session ids and stored history belong to. Every change of connection, data root or sign-in replaces the record,
 * so work that takes time compares the record itself.
 */
export interface HistoryConnection extends EngineName {
  readonly mode?: ConnectionMode;
}

/** What the tabs need of the layout around them. */
export interface ChatTabsDeps {
  activeProfile(): string;
  setActiveProfile(profile: string): void;
  /** Shows the chat in the window. */
  showChat(): void;
  historyConnection(): HistoryConnection;
  /** The newest items, or those before `from`. */
  readHistory(sessionId: string, profile: string, from?: HistoryCursor): Promise<HistorySlice>;
  /** The session in which that one's conversation goes on now; the same when that can't be told. */
  latestSession(sessionId: string, profile: string): Promise<string>;
}

/** The list row that a stored conversation was chosen from. */
export interface SessionMetadata {
  title?: string | null;
  /** Seconds since 1970. */
  startedAt?: number | null;
  contextFolder?: string | null;
  source?: string;
}

/** History that is to be read: of a tab whose page was dropped, or of a conversation that gets a tab. */
export type RestoreRequest =
  { kind: 'run'; runId: string } | { kind: 'session'; sessionId: string; profile: string; metadata?: SessionMetadata };

/** History that couldn't be read. */
export type FailedRestore = RestoreRequest & {
  connection: HistoryConnection;
  /** Of an engine on another machine, which may answer again by itself: what the main process says of it. */
  reason?: string;
  /** Another try can't help. */
  isFinal?: true;
};

export interface InputHandle {
  focus(): void;
}

/** Ends a tab's running work; true once the engine has confirmed it. */
export type StopWork = () => Promise<boolean>;

/** Tabs that are about to be closed, and what that would cost. */
export interface CloseReview {
  readonly ids: readonly string[];
  /** Several at once, by this choice. */
  readonly batch?: BatchCloseMode;
  /** Made while confirming, and so not to be asked about again. */
  readonly revised: boolean;
  /** Differs whenever other tabs work, or hold something else: only then is the answer to the question in doubt. */
  readonly revision: string;
  readonly contentRevision: string;
  /** How many tabs have work that goes on, an unsent draft, unsaved voice; and how many messages wait. */
  readonly running: number;
  readonly drafts: number;
  readonly voice: number;
  readonly queued: number;
  /** Of a single tab: stops the very turn that was running at this review. */
  readonly stop?: StopWork;
}
