import type { RedirectOutcome } from '../../../shared/chat/legacy-road.ts';
import type { SecretRequest } from '../../../shared/chat/secret-request.ts';
import type { CommandCatalog } from '../../../shared/dashboard/protocol.ts';
import type { ConnectionMode } from '../../../shared/engine/connection.ts';
import type { LocalBackendFailure } from '../../../shared/engine/local-failure.ts';
import type { CheckedRoute } from '../../../shared/models/model-route.ts';
import type { SessionModelOverride } from '../../../shared/models/session-route.ts';
import type { VoiceHistoryWriter } from '../../voice/index.ts';
import type { ModelOutageNotSubmitted } from '../failures/index.ts';
import type { ActiveTurnRef, ChatAttachment, ChatMessage, ChatTurn } from '../rows/index.ts';
import type { ChatRunActivity } from '../runs/index.ts';
import type { AgentStatus } from './payloads/status.ts';
import type { ChatUsage } from './payloads/usage.ts';
import type { Transcript } from './transcript.ts';

export type RunActivity = Pick<ChatRunActivity, 'closing' | 'backgroundClosed' | 'claim'>;

/** What the page gives its transport on every render. */
export interface DashboardTransportOptions extends SessionModelOverride {
  /** False: no connection is opened, and every operation refuses work. */
  enabled: boolean;
  /** An unreachable dashboard hands the chat to the legacy road. */
  fallbackOnUnavailable: boolean;
  connectionMode: ConnectionMode;
  /** Empty or absent for the default profile. */
  profile?: string;
  /** The conversation's stored id; null for a new chat. */
  ostrelSessionId: string | null;
  /** The chat has a route of its own for this conversation, which its session must run. */
  sessionRoutePinned: boolean;
  /** Until then the chat may have a route for this conversation that isn't read yet. */
  whenRouteKnown?: Promise<void>;
  contextFolder: string | null;
  /** The conversation was learned from another engine than the connected one, which can't go on with it. */
  isOfOtherEngine?(): boolean;
  /** The connected engine has the conversation, and goes on with it. */
  onSessionResumed?(): void;
  /** The chat is billed through the managed relay, which gives some failures other words. */
  managedRelay?: boolean;
  runActivity?: RunActivity;
  activeTurnRef: ActiveTurnRef;
  transcript: Transcript;

  setOstrelSessionId(id: string | null): void;
  setIsLoading(loading: boolean): void;
  /** One line on what the engine is doing; null for none. */
  setToolProgress(text: string | null): void;
  setUsage(change: (usage: ChatUsage | null) => ChatUsage): void;

  /** Awaited before work is handed to the engine. Throws to refuse it. */
  onBeforeWorkSubmit?(): Promise<void>;
  /** The store was read to its end while the engine was quiet. */
  onStoreRead?(stored: readonly ChatMessage[]): void;
  /** A message that didn't go out, for the composer. */
  onUnsubmittedMessage?(text: string, attachments: readonly ChatAttachment[], turn: ChatTurn): void;
  /** Asked before each message: an engine doesn't notice that its session's folder was removed. */
  isContextFolderGone?(folder: string): Promise<boolean>;
  onContextFolderUnavailable?(folder: string): void;
  onLocalBackendFailure?(failure: LocalBackendFailure): void;
  onDashboardUnavailable?(reason: string): void;
  onRouteConverged?(): void;
  onSessionRoutePinned?(route: CheckedRoute): void;
  onRouteMismatch?(live: { provider: string; model: string }): void;
  routeMismatchMessage?(live: { provider: string; model: string }): string;
  onAgentTitle?(title: string): void;
  onAgentStatus?(status: AgentStatus): void;
  /** Text of a turn whose local engine didn't start. */
  startupFailureMessage?: string;
}

export interface Message {
  text: string;
  attachments: readonly ChatAttachment[];
  /** From the page's queue. */
  queued: boolean;
  /** Goes to the model even if it reads like a command. */
  directModelPrompt: boolean;
}

/** A message on its way to the engine. */
export interface Prompt {
  readonly turn: ChatTurn;
  readonly text: string;
  readonly attachments: readonly ChatAttachment[];
  /** How far it has come, which decides what a failure means. "sent": the engine hasn't said that it refused it. */
  stage: 'connecting' | 'preparing' | 'sent' | 'refused';
}

/**
 * True: the message was handled, be it sent or failed in the transcript.
 * False: it was not, and may go another way.
 */
export type SendResult = boolean | ModelOutageNotSubmitted;

/** "over": the agent no longer waited for it. */
export type AnswerOutcome = 'taken' | 'over';

/** "send": the command stands for this prompt, which is still to be submitted. */
export type SlashOutcome =
  { kind: 'done' } | { kind: 'error'; message: string } | { kind: 'send'; message: string; source?: 'skill' };

export type BackgroundOutcome = { taskId: string } | { error: string } | ModelOutageNotSubmitted;

/** Stops one turn. True only when the engine has said that it ended. */
export type Stop = () => Promise<boolean>;

/** What the agent asks leave for. The engine can't be told which of several is meant: one answer counts for all. */
export interface ApprovalRequest {
  /** Another one with each further step, even for the same command. */
  id: string;
  /** The oldest first. */
  steps: readonly AskedStep[];
  /** Steps under way that may have asked while the line was lost. The engine could take an answer for one of theirs. */
  others?: readonly AskedStep[];
  /** An answer didn't get through, and it still waits; or none is given, since a step that was never shown may wait too. */
  unreached?: true | 'unseen';
}

export interface AskedStep {
  /** The command; empty when the reason is all there is. */
  text: string;
  /** Why the agent needs leave. */
  reason?: string;
  /** The step that waits for the answer, if it is known. */
  callId?: string;
  /** Names it on the legacy road. */
  requestId?: string;
}

export interface AskedSecret extends SecretRequest {
  requestId: string;
}

/** What the page shows of the transport. */
export interface DashboardTransportView {
  /** The engine has said whether it runs a turn of this session. */
  activityKnown: boolean;
  /** The engine runs a turn that it began by itself. */
  engineTurn: boolean;
  /** Queued messages must wait: the user stopped, or the connection is lost. */
  queueParked: boolean;
  /** Request id of the question that has waited longest for the user; the next message is its answer. */
  question: string | null;
  /** The engine says that it runs a turn, be it one that the user has stopped. */
  engineRunning: boolean;
  /** What waits for "/approve" or "/deny". */
  approval: ApprovalRequest | null;
  /** A password or key that the engine waits for. */
  secret: AskedSecret | null;
  /** A side question or a compression is under way. */
  backgroundPending: boolean;
}

export interface DashboardTransportActions {
  /**
   * Sends a message whose turn is already the active one.
   * Throws `ContinuousChatBusyError` and `QueuedSessionResumeNotSubmittedError` for the page's queue.
   */
  sendMessage(
    text: string,
    attachments?: readonly ChatAttachment[],
    queued?: boolean,
    directModelPrompt?: boolean,
  ): Promise<SendResult>;
  /** Answers the agent's question; an empty answer leaves the decision to it. Fails when that didn't get through. */
  answerQuestion(requestId: string, answer: string): Promise<AnswerOutcome>;
  /** Gives the engine a password or key; an empty one refuses. Fails when that didn't get through. */
  answerSecret(requestId: string, value: string): Promise<AnswerOutcome>;
  /** Stops the running turn, and with it the page's queue. */
  abort(): Promise<void>;
  /** Steers the running turn. */
  redirect(text: string): Promise<RedirectOutcome>;
  /** Has the engine carry out a command; `sys` takes what it prints. */
  execSlash(command: string, sys: (text: string) => void): Promise<SlashOutcome>;
  /** Asks a side question. Its answer comes into the transcript later. */
  runBackground(question: string): Promise<BackgroundOutcome>;
  captureStopForClose(): Stop | undefined;
  /** The same stop, which also waits until the engine can take a prompt. */
  captureImageInterrupt(): Stop | undefined;
  prepareVoiceHistory(expectedStoredId?: string): Promise<VoiceHistoryWriter>;
  /** The present conversation is that one, which was compressed, or stands in its place after the engine had lost it. */
  isInPlaceOf(storedId: string): boolean;
  /** Another user, another data root or a cleared chat: whatever is under way belongs to the one before. */
  reset(): void;
  /** The turn that the engine works on, be it one that the user has stopped. */
  executingTurn(): ChatTurn | null;
  /** Where that turn's rows end: below stand asides, and the messages that the engine hasn't begun. */
  endOfBegunRows(): number;
  /** This message of an earlier page waits in the engine's queue: what the turn before it still says stands above it. */
  keepBelow(turn: ChatTurn): void;
  /**
   * Looks into the store for the end of turns whose connection was lost. `hasNews`: it is known to hold something that
   * the tab didn't hear. False when the store couldn't be read.
   */
  catchUp(hasNews?: boolean): Promise<boolean>;
  /** Whoever looked for messages has found out what became of them. */
  endLooking(): void;
  /** Whether the engine provably does nothing for this conversation; it is asked if it hasn't said so. */
  isAtRest(): Promise<boolean>;
  /** Follows the turn under which an earlier page of this conversation ended; or only one that has asked it something. */
  takeUp(onlyIfAsked?: boolean): Promise<void>;
  resumeQueue(): void;
  /** Answers whatever waits for the user of a tab that was closed: questions are skipped, all else is refused. */
  skipPendingClarification(): Promise<void>;
  /** The engine's slash commands; nothing without a connection, which only `allowStart` opens. */
  getCommandCatalog(allowStart?: boolean): Promise<CommandCatalog | undefined>;
  switchContextFolder(folder: string | null): Promise<ContextFolderResult>;
  /** What holds at this moment. The fields of the same names are those of the last render. */
  view(): DashboardTransportView;
}

export interface DashboardChatTransport extends DashboardTransportView, DashboardTransportActions {
  enabled: boolean;
}

export type ContextFolderResult =
  { ok: true } | { ok: false; reason: 'busy' | 'unavailable' | 'rejected' | 'connection' };
