import type { ChatAttachment } from '../../shared/chat/attachment.ts';
import type { DelegationCompletion, HistoryContentRef, VoicePlaybackPart } from '../../shared/history/items.ts';

/** What a stored prompt holds beside the words. */
export interface StoredFiles {
  /** What the user wrote. */
  caption: string;
  files: ChatAttachment[];
}

interface Row {
  /** Unique within one transcript. */
  id: string;
}

/** What a person or the agent says. The only row without a `kind`. */
export type PassingError = 'connectionLost' | 'otherEngine' | 'mayAsk';

export interface BubbleMessage extends Row {
  role: 'user' | 'agent';
  kind?: undefined;
  /** Markdown on agent rows. */
  content: string;
  turnId?: string;
  /** Seconds on rows from stored history, milliseconds on live ones. */
  timestamp?: number;
  /** Never empty when present. */
  attachments?: readonly ChatAttachment[];
  /** Still receiving streamed text. */
  pending?: boolean;
  /** Takes no further streamed text. */
  sealed?: boolean;
  error?: string;
  /** Its error holds for the moment alone; the words may be those of a language chosen before. */
  passing?: PassingError;
  /** The failure only says that nobody heard how the turn ended: it goes once the store holds an answer. */
  outcomeUnknown?: true;
  errorAction?: { kind: 'switch-to-custom'; provider: string } | { kind: 'top-up' };
  interrupted?: boolean;
  /** Known to this interface only; stored history never holds it. */
  localOnly?: boolean;
  /** What the engine got in place of the content, which is the command that made it. */
  prompt?: string;
  /** On a stored row, whose content is what the engine got: the command that made it. */
  typed?: string;
  /** Belongs to no turn. `during` is the id of the turn that ran when it was made. */
  aside?: { during?: string };
  spoken?: boolean;
  voicePlayback?: readonly VoicePlaybackPart[];
  historyImages?: { caption: string; count: number };
  historyFiles?: StoredFiles;
  /** The last question of a restored conversation has no recorded reply. */
  historyNoReply?: true;
  /** On a stored side question without an answer: the conversation in which it is answered. */
  sideTask?: string;
  delegationCompletion?: DelegationCompletion;
  isSlashLoader?: true;
  imageCountRecovery?: ImageCountRecovery;
  imageCountGuidance?: string;
}

/** The provider refused a request because it held too many images. Field names are the engine's. */
export interface ImageCountRecovery {
  limit: number;
  request_image_count: number | null;
  provider: string;
  model: string;
  provider_error: string;
  automatic_retry: false;
  recovery: 'reduce_images_or_compact_and_retry';
}

export interface ToolCallMessage extends Row {
  role: 'agent';
  kind: 'tool_call';
  /** Empty when the stored call has none; "subagent:" and an id for a delegated child. */
  callId: string;
  name: string;
  /** JSON text, or a text for display. */
  args: string;
  displayTarget?: string;
  status?: 'running' | 'completed' | 'failed';
  outcome?: 'failed';
  /** The user refused what it was about to do. */
  denied?: true;
  /** The turn ended while the call still ran and no result came. */
  observationEnded?: true;
  durationSeconds?: number;
  displayPreview?: string;
  resultSummary?: string;
  turnId?: string;
  injectionFindings?: readonly string[];
  liveSubagentEvent?: true;
  liveDelegationId?: string;
  /** Newest last. */
  liveActivity?: readonly string[];
  liveStartedAtMs?: number;
}

export interface ToolResultMessage extends Row {
  role: 'agent';
  kind: 'tool_result';
  callId: string;
  name: string;
  /** From stored history only the first page. */
  content: string;
  outcome?: 'failed';
  contentRef?: HistoryContentRef;
  /** The engine cut this live result. */
  contentTruncated?: true;
  attachments?: readonly ChatAttachment[];
}

export interface ReasoningMessage extends Row {
  role: 'agent';
  kind: 'reasoning';
  text: string;
}

export interface ClarifyMessage extends Row {
  role: 'agent';
  kind: 'clarify';
  requestId: string;
  question: string;
  choices: readonly string[];
  resolved?: boolean;
  answer?: string;
  /** Its turn ended while it waited: nobody decided anything. */
  unanswered?: true;
}

export interface GoalStatusMessage extends Row {
  role: 'agent';
  kind: 'goal_status';
  status: 'paused' | 'done' | 'waiting' | 'continuing';
  reason?: string;
}

export interface NoticeMessage extends Row {
  role: 'agent';
  kind: 'process_notification' | 'context_compaction';
  content: string;
}

/**
 * One row of a conversation, live or stored. Rows are values: a change makes a new row in a new list,
 * and an unchanged row keeps its identity, so that only changed rows are drawn again.
 */
export type ChatMessage =
  | BubbleMessage
  | ToolCallMessage
  | ToolResultMessage
  | ReasoningMessage
  | ClarifyMessage
  | GoalStatusMessage
  | NoticeMessage;

export function isBubbleMessage(row: ChatMessage): row is BubbleMessage {
  return row.kind === undefined;
}

export function isAssistantError(row: ChatMessage): row is BubbleMessage {
  return isBubbleMessage(row) && row.role === 'agent' && Boolean(row.error);
}

function isAssistantInterrupted(row: ChatMessage): row is BubbleMessage {
  return isBubbleMessage(row) && row.role === 'agent' && row.interrupted === true;
}

/** An agent bubble whose failure or stop only this interface knows. */
export function isAssistantTerminalLocal(row: ChatMessage): row is BubbleMessage {
  return isAssistantError(row) || isAssistantInterrupted(row);
}

/** What marks the answer to a side question, also where it is stored. */
const SIDE_ANSWER = /^\[bg[^\]]*\] /;

/** A bubble's words, without what stands there for its attachments, or to tell what it is. */
export function captionOf(row: BubbleMessage): string {
  const { typed, historyFiles, historyImages, content, aside, role } = row;
  if (aside && role === 'agent') return content.replace(SIDE_ANSWER, '');
  return typed ?? (historyFiles ?? historyImages)?.caption ?? content;
}
