import type { ChatMessage } from '../rows/index.ts';
import {
  batchIdForCall,
  completedBatchId,
  isChildId,
  isParentCall,
  messagesForDelegationBatch,
  resultForCall,
} from './batches.ts';

const isToolRow = (row: ChatMessage) => row.kind === 'tool_call' || row.kind === 'tool_result';
const isChildRow = (row: ChatMessage) => isToolRow(row) && isChildId(row.callId);

/** Whether the row may be news for a panel that stands in an earlier turn. */
export const reachesBack = (row: ChatMessage): boolean => isChildRow(row) || completedBatchId(row) !== undefined;

/**
 * The panels of a transcript, each under the row at whose place it stands, and the tool rows that are shown in them and
 * so nowhere else. A call of which neither a result nor a task is known yet stays a step like any other.
 */
export function delegationPanels(rows: readonly ChatMessage[]) {
  const panels = new Map<ChatMessage, ChatMessage[]>();
  const inPanels = new Set<ChatMessage>();
  function show(at: ChatMessage, members: ChatMessage[]): void {
    panels.set(at, members);
    for (const row of members.filter(isToolRow)) inPanels.add(row);
  }

  /** Tasks that run inside their call name no batch: they are known by following it. */
  function childrenFrom(start: number): ChatMessage[] {
    const children: ChatMessage[] = [];
    for (const row of rows.slice(start)) {
      if (!isToolRow(row) || isParentCall(row)) break;
      if (isChildRow(row) && !inPanels.has(row)) children.push(row);
    }
    return children;
  }

  for (const [index, row] of rows.entries()) {
    if (row.kind === 'tool_call' && isParentCall(row)) {
      const children = batchIdForCall(rows, row) === '' ? childrenFrom(index + 1) : [];
      if (children.length > 0 || resultForCall(rows, row))
        show(row, [...messagesForDelegationBatch(rows, row), ...children]);
    } else if (isChildRow(row) && !inPanels.has(row)) show(row, childrenFrom(index));
  }
  return { panels, inPanels };
}
