import type { ChatAttachment } from '../chat/attachment.ts';

/** Where the rest of a long stored text is to be read. The page keeps it and sends it back unchanged. */
export interface HistoryContentSource {
  transport: 'local' | 'remote' | 'ssh-legacy';
  /** Engine profile, "default" for the default one. */
  profile: string;
  locator: string;
}

export interface HistoryContentRef {
  sessionId: string;
  messageId: number;
  source: HistoryContentSource;
}

/** Counts of a finished batch of delegated sub-agents. */
export interface DelegationCompletion {
  delegationId: string;
  taskCount: number;
  completedCount: number;
  failedCount: number;
}

/** One spoken piece of a voice reply; the pieces' texts together are the reply. Times in milliseconds of its audio. */
export interface VoicePlaybackPart {
  start: number;
  end: number;
  text: string;
  state: 'confirmed' | 'unconfirmed';
}

interface HistoryRow {
  /** The stored message's id, which its items share. Negative on rows that the application adds (`ids.ts`). */
  id: number;
  /** Unix seconds. */
  timestamp: number;
}

export interface HistoryUserItem extends Omit<HistoryRow, 'timestamp'> {
  kind: 'user';
  /** Empty for a delegation completion. */
  content: string;
  /** What the user wrote, where the content is a prompt that was made of it; empty for pictures alone. */
  typed?: string;
  spoken?: true;
  /** Missing on the user row of a local error. */
  timestamp?: number;
  attachments?: ChatAttachment[];
  delegationCompletion?: DelegationCompletion;
  /** The conversation in which a side question is answered, of which no answer is known. */
  sideTask?: string;
}

export interface HistoryAssistantItem extends Omit<HistoryRow, 'timestamp'> {
  kind: 'assistant';
  content: string;
  spoken?: true;
  /** A voice reply that was cut off. */
  interrupted?: true;
  voicePlayback?: VoicePlaybackPart[] | undefined;
  /** Missing on a local error of unknown time. */
  timestamp?: number;
  attachments?: ChatAttachment[];
  error?: string;
  /** The user stopped the turn here. */
  stopped?: true;
}

interface HistoryReasoningItem extends HistoryRow {
  kind: 'reasoning';
  assistantId: number;
  text: string;
}

interface HistoryToolCallItem extends HistoryRow {
  kind: 'tool_call';
  assistantId: number;
  /** Empty when the call has none. */
  callId: string;
  name: string;
  args: string;
  /** File name to show for a file tool. */
  displayTarget?: string;
}

export interface HistoryToolResultItem extends HistoryRow {
  kind: 'tool_result';
  callId: string;
  name: string;
  /** The first page of the result. */
  content: string;
  outcome?: 'failed';
  /** Present when the result goes on after `content`. */
  contentRef?: HistoryContentRef;
  attachments?: ChatAttachment[];
}

interface HistoryNoticeItem extends HistoryRow {
  kind: 'context_compaction' | 'process_notification';
  content: string;
}

/** One entry of a conversation's history, as the page turns it into transcript rows. */
export type HistoryItem =
  | HistoryUserItem
  | HistoryAssistantItem
  | HistoryReasoningItem
  | HistoryToolCallItem
  | HistoryToolResultItem
  | HistoryNoticeItem;

/** A row of the transcript that a conversation had before it went on in a new engine session. */
export type ContinuationItem =
  | { kind: 'user'; content: string; attachments?: ChatAttachment[] }
  | { kind: 'assistant'; content: string; error?: string; attachments?: ChatAttachment[] }
  | { kind: 'reasoning'; text: string }
  | { kind: 'tool_call'; callId: string; name: string; args: string }
  | { kind: 'tool_result'; callId: string; name: string; content: string; attachments?: ChatAttachment[] };

/** How a turn ended, which the engine may not have stored. */
export interface LocalErrorRecord {
  userContent: string;
  error: string;
  /** When the prompt left for the engine, in Unix seconds; absent when it never did. */
  sentAt?: number;
  /** Nobody heard how the turn ended: the error no longer counts once an answer is stored. */
  outcomeUnknown?: boolean;
  /** The user stopped the turn, in Unix seconds: it has no error then. */
  stoppedAt?: number;
}

/** A command that stood for a prompt, which is all that the engine knows of it. */
export interface PreparedPrompt {
  prompt: string;
  typed: string;
}

export interface BackgroundExchange {
  taskId: string;
  question: string;
  answer: string;
  /** Stored message after which the exchange is shown; 0 for the front. */
  afterMessageId: number;
}

export interface BackgroundTaskState {
  /** The answer is stored. */
  completed: boolean;
  owned: boolean;
  parentDeleted: boolean;
  parentSessionId: string | null;
  question: string | null;
}

export interface SessionDeletionOwnership {
  /** The requested id that stands for the conversation. */
  id: string;
  selectedIds: string[];
  segmentCount: number;
  projectFolders: string[];
}

export interface SessionDeletionPreview {
  conversations: SessionDeletionOwnership[];
  /** Good for one deletion of the same ids. */
  token: string;
}

export interface SessionDeletionResult {
  requested: number;
  deleted: number;
}

/** Where the reading of a conversation from its end has come to. To be handed back as it is. */
export interface HistoryCursor {
  /** The oldest message that was read, and its time. */
  id: number;
  time: number;
  /** How many characters of pictures the conversation may still bring. */
  imageRoom: number;
}

/** Some turns of a conversation, in their order. */
export interface HistorySlice {
  items: HistoryItem[];
  /** Missing when the conversation begins here. */
  earlier?: HistoryCursor;
  /** Nothing of it is stored, not even that it began. */
  isLost?: true;
}

/** Some turns that a conversation had before it was compressed. Each compression has left a session of its own. */
export interface EarlierSlice extends HistorySlice {
  sessionId: string;
}
