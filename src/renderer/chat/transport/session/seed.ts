import type { SeedMessage } from '../../../../shared/dashboard/protocol.ts';
import type { ContinuationItem } from '../../../../shared/history/items.ts';
import { type BubbleMessage, type ChatMessage, isAssistantError, isBubbleMessage } from '../../rows/index.ts';
import type { Rows } from '../transcript.ts';

/**
 * What a new engine session is told of the conversation so far. An exchange that failed is left out whole: the model
 * would take the question for one that it has ignored.
 */
export function dashboardSeedMessagesFromTranscript(rows: Rows, excludeUserId: string): SeedMessage[] {
  const failed = new Set(rows.flatMap((row, index) => (isAssistantError(row) ? questionBefore(rows, index) : [])));
  return rows.flatMap((row) => {
    if (!isBubbleMessage(row) || row.id === excludeUserId || failed.has(row.id)) return [];
    const content = row.content.trim();
    if (content === '' || row.localOnly || row.error || row.pending) return [];
    return { role: row.role === 'agent' ? ('assistant' as const) : ('user' as const), content };
  });
}

function questionBefore(rows: Rows, index: number): string[] {
  const question = rows.slice(0, index).findLast((row) => row.role === 'user');
  return question ? [question.id] : [];
}

/** The conversation as it was shown, to stand before the rows of its new engine session. */
export function dashboardContinuationItemsFromTranscript(rows: Rows, excludeUserId: string): ContinuationItem[] {
  return rows.flatMap((row) => (row.id === excludeUserId ? [] : (continuationItem(row) ?? [])));
}

function continuationItem(row: ChatMessage): ContinuationItem | undefined {
  switch (row.kind) {
    case undefined:
      return bubbleItem(row);
    case 'reasoning':
      return { kind: 'reasoning', text: row.text };
    case 'tool_call':
      return { kind: 'tool_call', callId: row.callId, name: row.name, args: row.args };
    case 'tool_result':
      return { kind: 'tool_result', callId: row.callId, name: row.name, content: row.content, ...attachments(row) };
    default:
      return undefined; // Notices and questions belong to the moment.
  }
}

function bubbleItem(row: BubbleMessage): ContinuationItem | undefined {
  if (!row.content.trim() && !row.error && !row.attachments?.length) return undefined;
  if (row.role === 'user') return { kind: 'user', content: row.typed ?? row.content, ...attachments(row) };
  return { kind: 'assistant', content: row.content, ...(row.error && { error: row.error }), ...attachments(row) };
}

function attachments(row: Pick<BubbleMessage, 'attachments'>) {
  return row.attachments?.length ? { attachments: [...row.attachments] } : {};
}
