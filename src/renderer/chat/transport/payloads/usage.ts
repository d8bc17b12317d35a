import { fieldsOf } from '../../../../shared/record.ts';
import { isBubbleMessage } from '../../rows/index.ts';
import type { Rows } from '../transcript.ts';
import type { Payload } from './text.ts';

/** What a chat has used since its page last cleared the count. */
export interface ChatUsage {
  promptTokens: number;
  completionTokens: number;
  totalTokens: number;
  cost?: number;
  cacheReadTokens?: number;
  cacheWriteTokens?: number;
  /** What the conversation fills of the model's context. */
  contextTokens?: number;
  contextWindowTokens?: number;
  /** The window's size is a guess of the engine's. */
  contextWindowFallback?: true;
  /** A turn that was sent without a model had an answer of one: the engine has found a key, and chosen by itself. */
  choosesItself?: true;
}

/** What one turn reports. */
type TurnUsage = Omit<ChatUsage, 'cost' | 'cacheReadTokens' | 'cacheWriteTokens'>;

export function usageFromPayload(payload: Payload): TurnUsage | null {
  const usage = fieldsOf(payload.usage);
  const promptTokens = firstCount(usage, 'input', 'prompt', 'prompt_tokens', 'promptTokens') ?? 0;
  const completionTokens = firstCount(usage, 'output', 'completion', 'completion_tokens', 'completionTokens') ?? 0;
  const totalTokens = firstCount(usage, 'total', 'total_tokens', 'totalTokens') ?? promptTokens + completionTokens;
  const used = firstCount(usage, 'context_used') ?? 0;
  const window = firstCount(usage, 'context_max') ?? 0;
  if (!promptTokens && !completionTokens && !totalTokens && !used) return null;
  const contextTokens = used || promptTokens;
  return {
    promptTokens,
    completionTokens,
    totalTokens,
    ...(contextTokens > 0 && { contextTokens }),
    ...(window > 0 && { contextWindowTokens: window }),
    ...(window > 0 && usage.context_window_fallback === true && { contextWindowFallback: true }),
  };
}

/** A count of 0 is an answer too: the search ends there. */
function firstCount(usage: Payload, ...keys: string[]): number | undefined {
  const value = keys.map((key) => usage[key]).find((it) => it !== undefined && it !== null);
  const count = Number(value ?? undefined);
  return Number.isFinite(count) ? count : undefined;
}

/** The chat's usage after one more turn. `sameRoute`: the turn ran on the model that the chat still shows. */
export function addTurnUsage(
  before: ChatUsage | null,
  turn: TurnUsage | null,
  rows: Rows,
  sameRoute: boolean,
): ChatUsage {
  const { contextWindowFallback: _, ...previous } = before ?? { promptTokens: 0, completionTokens: 0, totalTokens: 0 };
  const contextTokens = turn?.contextTokens ?? (estimatedTokens(rows) || previous.contextTokens);
  const contextWindowTokens = turn?.contextWindowTokens ?? previous.contextWindowTokens;
  return {
    ...previous,
    promptTokens: previous.promptTokens + (turn?.promptTokens ?? 0),
    completionTokens: previous.completionTokens + (turn?.completionTokens ?? 0),
    totalTokens: previous.totalTokens + (turn?.totalTokens ?? 0),
    ...(contextTokens !== undefined && { contextTokens }),
    ...(contextWindowTokens !== undefined && { contextWindowTokens }),
    ...(sameRoute && turn?.contextWindowFallback && { contextWindowFallback: true }),
  };
}

/** Four characters a token: the usual rule of thumb. */
function estimatedTokens(rows: Rows): number {
  let characters = 0;
  for (const row of rows) {
    if (isBubbleMessage(row) || row.kind === 'tool_result') characters += row.content.length;
    else if (row.kind === 'tool_call') characters += row.args.length;
  }
  return Math.ceil(characters / 4);
}
