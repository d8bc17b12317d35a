import type { VoiceAccount } from '../../shared/voice/live.ts';
import type {
  BubbleMessage,
  ChatMessage,
  ChatTurn,
  ComposerHandle,
  DraftBinding,
  VoiceHistoryWriter,
} from '../chat/index.ts';

/** What voice needs of the chat tab that it speaks in, as of now. */
export interface VoiceHost {
  account: VoiceAccount;
  /** A hidden tab doesn't listen. */
  visible: boolean;
  /** Why nothing can be sent now, in the user's words. */
  refusal: string | undefined;
  draft: DraftBinding;
  composer(): ComposerHandle | null;
  chat(): ChatView;
  /** Tells of every change of `chat()`. */
  subscribe(listener: () => void): () => void;
  /** Sends what was said as an ordinary message; nothing when the chat takes none now. */
  submitSpoken(text: string): Promise<void> | undefined;
  /** Takes a call's task as a turn. A returned text says why not. */
  submitVoice(text: string, turn: ChatTurn): string | undefined;
  acceptVoiceTranscript(rows: readonly BubbleMessage[], removed: readonly string[]): void;
  prepareVoiceHistory(): Promise<VoiceHistoryWriter>;
  /** While `held`, closing the tab would lose spoken words. */
  onVoiceRetention(held: boolean, state?: string): void;
}

export interface ChatView {
  rows: readonly ChatMessage[];
  sessionId: string | null;
  /** A turn is running. */
  busy: boolean;
  /** A message is on its way, or will leave by itself. */
  sending: boolean;
  closing: boolean;
}

/** What has the microphone. */
export type VoiceMode = 'none' | 'recording' | 'transcribing' | 'hands-free' | 'call';
