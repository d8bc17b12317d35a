import type { VoiceAccount } from '../../shared/voice/live.ts';
import type { BubbleMessage, ChatMessage, ChatTurn } from '../conversation/index.ts';

/** What voice needs of the chat tab that it speaks in, as of now. */
export interface VoiceHost {
  account: VoiceAccount;
  /** A hidden tab doesn't listen. */
  visible: boolean;
  /** Why nothing can be sent now, in the user's words. */
  refusal: string | undefined;
  draft: SpokenDraft;
  composer(): { focus(): void } | null;
  chat(): ChatView;
  /** Tells of every change of `chat()`. */
  subscribe(listener: () => void): () => void;
  /** Sends what was said as an ordinary message; nothing when the chat takes none now. */
  submitSpoken(text: string, saidAt: number): Promise<void> | undefined;
  /** Takes a call's task as a turn. A returned text says why not. */
  submitVoice(text: string, turn: ChatTurn): string | undefined;
  /** Ends with the running turn, or when that can't be ended. */
  stopTurn(): Promise<void>;
  acceptVoiceTranscript(rows: readonly BubbleMessage[], removed: readonly string[]): void;
  prepareVoiceHistory(): Promise<VoiceHistoryWriter>;
  /** Keeps the chat's page, with which a dictation ends, until this is through. */
  holdPage(dictation: Promise<unknown>): void;
  /** While `held`, closing the tab would lose spoken words. */
  onVoiceRetention(held: boolean, state?: string): void;
}

/** The draft of the chat, as far as dictation goes. It can't be read once its tab has gone. */
export interface SpokenDraft {
  read(): { text: string; revision: number; textRevision: number } | undefined;
  update(change: { text: string }, expectedRevision: number): { status: string };
  subscribe(listener: () => void): () => void;
}

export interface ChatView {
  rows: readonly ChatMessage[];
  sessionId: string | null;
  /** The conversation of now is that one under another id, or stands in its place: it was lost with nothing in it. */
  isInPlaceOf(sessionId: string): boolean;
  /** A turn is running, be it one that waits for an answer of the user's. */
  busy: boolean;
  /** That it does. */
  asking: boolean;
  /** A message is on its way, or will leave by itself. */
  sending: boolean;
  closing: boolean;
}

/** What has the microphone. */
export type VoiceMode = 'none' | 'recording' | 'transcribing' | 'hands-free' | 'call';

/** Something said in a voice call. */
export interface VoiceRow {
  id: string;
  role: string;
  content: string;
  /** In milliseconds. */
  timestamp?: number;
  error?: string;
  interrupted?: boolean;
}

/** Takes all rows of the call so far, and ends when each that can be stored is. */
export type WriteVoiceRows = (rows: readonly VoiceRow[]) => Promise<void>;

export type VoiceHistoryWriter = WriteVoiceRows & {
  supportsTurnAmendments: boolean;
  supportsPlaybackHistory: boolean;
  /** After a failure: writes into the same conversation, by a new session if need be. */
  retry: WriteVoiceRows;
};
