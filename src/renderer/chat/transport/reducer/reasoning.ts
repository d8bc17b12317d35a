import type { ChatTurn, ReasoningMessage } from '../../rows/index.ts';
import { type Payload, readText } from '../payloads/text.ts';
import type { Rows } from '../transcript.ts';
import { isAssistantBubble } from './assistant.ts';

/** Status words that some models send in place of, or before, a thought. */
const THINKING_PREFIX = /^\s*(?:💭\s*)?thinking(?:\.{3}|…|:)\s*/i;
const NO_THOUGHT = /^\s*\((?:empty|no thinking|no reasoning)\)\s*$/i;

export function thinkingTextFromPayload(payload: Payload, ...keys: string[]): string {
  return keys.map((key) => coerceThinkingText(payload[key])).find(Boolean) ?? '';
}

function coerceThinkingText(value: unknown): string {
  const text = readText(value).replace(THINKING_PREFIX, '');
  return NO_THOUGHT.test(text) ? '' : text;
}

/** A thought after another step opens a row of its own, so that it stands where it was had. */
export function appendReasoningDelta(rows: Rows, text: string, segmentClosed: boolean, now: number): Rows {
  if (text === '') return rows;
  const last = rows.at(-1);
  if (!segmentClosed && last?.kind === 'reasoning') return rows.with(-1, { ...last, text: last.text + text });
  return [...rows, reasoningRow(rows, text, now)];
}

/** A whole text of reasoning takes the place of what was streamed of it. */
export function appendReasoningSnapshot(rows: Rows, text: string, now: number): Rows {
  if (text.trim() === '') return rows;
  const lastUser = rows.findLastIndex((row) => row.role === 'user');
  const index = rows.findLastIndex(
    (row, at) => at > lastUser && row.kind === 'reasoning' && isRepetition(row.text, text),
  );
  const row = rows[index];
  if (row?.kind !== 'reasoning') return [...rows, reasoningRow(rows, text, now)];
  return row.text.length >= text.length ? rows : rows.with(index, { ...row, text });
}

/** Shows the reasoning that came only with the answer, before that answer. */
export function addCompletionReasoningFallback(rows: Rows, finalText: string, reasoning: string, now: number): Rows {
  if (reasoning.trim() === '' || isRepetition(reasoning, finalText) || hasReasoningSinceLastUser(rows)) return rows;
  const row = reasoningRow(rows, reasoning, now);
  const before = rows.findLastIndex(
    (it) => it.role === 'user' || it.kind === 'tool_call' || it.kind === 'tool_result' || isAssistantBubble(it),
  );
  return isAssistantBubble(rows[before]) ? rows.toSpliced(before, 0, row) : [...rows, row];
}

/** Some models think aloud exactly what they then answer. */
export function removeDuplicateReasoning(rows: Rows, finalText: string, turn: ChatTurn | null | undefined): Rows {
  const user = turn ? rows.findLastIndex((row) => row.id === turn.userId) : -1;
  const start = user === -1 ? rows.findLastIndex((row) => row.role === 'user') : user;
  const repeats = (row: Rows[number], index: number) =>
    index > start && row.kind === 'reasoning' && isRepetition(row.text, finalText);
  return rows.some(repeats) ? rows.filter((row, index) => !repeats(row, index)) : rows;
}

function hasReasoningSinceLastUser(rows: Rows): boolean {
  return rows.findLast((row) => row.role === 'user' || row.kind === 'reasoning')?.kind === 'reasoning';
}

function isRepetition(one: string, other: string): boolean {
  const [a, b] = [one, other].map((text) => text.replace(/\s+/g, ' ').trim()) as [string, string];
  return a !== '' && b !== '' && (a.startsWith(b) || b.startsWith(a));
}

function reasoningRow(rows: Rows, text: string, now: number): ReasoningMessage {
  return { id: `reasoning-dashboard-${now}-${rows.length}`, role: 'agent', kind: 'reasoning', text };
}
