import type { ChatAttachment } from '../../shared/chat/attachment.ts';
import type {
  LegacyHistoryEntry,
  LegacyQuestion,
  LegacyUsage,
  RedirectOutcome,
} from '../../shared/chat/legacy-road.ts';
import type { ChatToolEvent } from '../../shared/chat/tool-event.ts';
import type { SessionModelOverride } from '../../shared/models/session-route.ts';

/** One message on its way to the engine. */
export interface Turn {
  message: string;
  profile: string;
  resumeSessionId?: string;
  history: readonly LegacyHistoryEntry[];
  attachments: readonly ChatAttachment[];
  contextFolder?: string;
  override?: SessionModelOverride;
  /** Stops the turn wherever it is. It is asked before anything is sent. */
  signal: AbortSignal;
}

/**
 * A stop waits that long for the name of a new conversation, which comes with the engine's first word: without it nobody
 * would find the question again.
 */
export const NAMED_WITHIN_MS = 2000;

/** What can be done with a turn while one transport carries it. */
export interface ChatRunHandle {
  redirect?(text: string): Promise<RedirectOutcome>;
  /** Answers whether the turn ended cleanly. */
  stopForClose(): Promise<boolean>;
}

export interface ChatStreamCallbacks {
  onChunk(text: string): void;
  onReasoningChunk(text: string): void;
  onSessionStarted(sessionId: string): void;
  onToolProgress(progress: string): void;
  onToolEvent(event: ChatToolEvent): void;
  onUsage(usage: LegacyUsage): void;
  /** The question can be answered as long as the turn lasts. */
  onClarify(question: LegacyQuestion, answer: (text: string) => Promise<unknown>): void;
  /** Comes before the message leaves. Replaces the handle before it; with none, the message hasn't left after all. */
  onHandle(handle: ChatRunHandle | undefined): void;
}

/** Resolves when the turn has ended or was stopped. */
export type Transport = (turn: Turn, callbacks: ChatStreamCallbacks) => Promise<void>;

/** The turn failed on its way. Any other error says that it was refused before it set out. */
export class TurnFailure extends Error {
  /** The engine had taken the message: sending it again could do its work twice. */
  accepted = true;
  /** The organisation that was to pay. */
  orgId?: string;
}
