import type { SessionModelOverride } from '../models/session-route.ts';
import type { ChatAttachment } from './attachment.ts';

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

export interface LegacyQuestion {
  requestId: string;
  question: string;
  /** Empty for an open question. */
  choices: readonly string[];
}

/** "unknown": the text may or may not have reached the engine. */
export type RedirectOutcome = 'redirected' | 'queued' | 'unsupported' | 'unknown';
