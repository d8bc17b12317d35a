import { normalizeBubbleContentForMatch } from '../../../../shared/history/prompt-text.ts';
import type { BubbleMessage, ChatMessage } from '../../../conversation/index.ts';

const SHORTEST_RUN = 3;
const SHORTEST_PARTIAL = 12;
const LEAST_COVERAGE = 0.3;

const normalizeReasoningText = (text: string): string => text.replace(/\s+/g, ' ').trim();

/** Whether the store holds this thought, be it heard whole or with gaps. */
export function isToldThought(row: ChatMessage, stored: readonly ChatMessage[]): boolean {
  if (row.kind !== 'reasoning') return false;
  const heard = normalizeReasoningText(row.text);
  const thoughts = stored.flatMap((it) => (it.kind === 'reasoning' ? normalizeReasoningText(it.text) : []));
  return thoughts.some((full) => full.includes(heard) || isLossyChunkCopy(heard, full));
}

/** The same for a streamed row and its stored record; nothing for a row that only this interface has. */
export function reconciliationKey(row: ChatMessage): string | undefined {
  switch (row.kind) {
    case undefined:
      return bubbleContentKey(row);
    case 'tool_call':
    case 'tool_result':
      return `${row.kind}:${row.callId}`;
    case 'reasoning':
      return `reasoning:${normalizeReasoningText(row.text)}`;
    case 'clarify':
      return `clarify:${row.question}`;
    case 'goal_status':
      return undefined;
    default:
      return row.id;
  }
}

function bubbleContentKey({ role, content, prompt, delegationCompletion }: BubbleMessage): string | undefined {
  if (delegationCompletion) return `delegation:${delegationCompletion.delegationId}`;
  if (role === 'agent' && content.trim() === '') return undefined;
  return `${role}:${normalizeBubbleContentForMatch(prompt ?? content)}`;
}

/** Names a tool's row without its call id, which the interface makes up when the engine gives none. */
export function toolNameMatchKey(row: ChatMessage): string | undefined {
  return row.kind === 'tool_call' || row.kind === 'tool_result' ? `${row.kind}:${row.name}` : undefined;
}

/** A made-up call id begins with the tool's name, or ends with it. */
export function isSyntheticLiveToolMessage(row: ChatMessage): boolean {
  if (row.kind !== 'tool_call' && row.kind !== 'tool_result') return false;
  return row.callId.startsWith(`${row.name}:`) || row.callId.endsWith(`:${row.name}`);
}

/** Whether `partial` is `full` with pieces left out, as a stream is that lost some. */
export function isLossyChunkCopy(partial: string, full: string): boolean {
  const { length } = partial;
  if (length < SHORTEST_PARTIAL || length >= full.length || length < LEAST_COVERAGE * full.length) return false;
  let from = 0;
  for (let at = 0; at < length; ) {
    from = full.indexOf(partial.slice(at, at + SHORTEST_RUN), from);
    if (from === -1) return false;
    for (; at < length && partial[at] === full[from]; at++) from++;
  }
  return true;
}
