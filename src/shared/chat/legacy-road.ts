import type { SessionModelOverride } from '../models/session-route.ts';
import type { ChatAttachment } from './attachment.ts';
import type { SecretRequest } from './secret-request.ts';

/** On the legacy road the main process carries a turn to the engine, and tells the page of it by events. */
export type LegacySend = [
  message: string,
  profile?: string,
  resumeSessionId?: string,
  history?: readonly LegacyHistoryEntry[],
  attachments?: readonly ChatAttachment[],
  contextFolder?: string,
  runId?: string,
  modelOverride?: SessionModelOverride,
  turnId?: string,
];

/** What was said before the message, in the transcript's own roles. */
export interface LegacyHistoryEntry {
  role: 'user' | 'agent';
  content: string;
}

export interface LegacyAnswer {
  response: string;
  /** Empty when the engine named none. */
  sessionId: string;
  /** It was stopped before it had left for the engine. */
  unsent?: true;
}

/** What one turn used. */
export interface LegacyUsage {
  promptTokens: number;
  completionTokens: number;
  totalTokens: number;
  /** In dollars. */
  cost?: number;
  cacheReadTokens?: number;
  cacheWriteTokens?: number;
}

/** What the agent waits for the user to answer. */
export interface LegacyQuestion {
  requestId: string;
  kind: 'question' | 'approval' | SecretRequest['kind'];
  /** Of an approval the command, of a secret what the engine says of it. */
  question: string;
  /** Why an approval is needed; may be empty. */
  reason: string;
  /** Name of the variable that a secret is for; may be empty. */
  variable: string;
  /** Empty for an open question. */
  choices: readonly string[];
}

/** "unknown": the text may or may not have reached the engine. */
export type RedirectOutcome = 'redirected' | 'queued' | 'unsupported' | 'unknown';
