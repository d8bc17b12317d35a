import type { ChatToolEvent } from '../../../../shared/tool-event.ts';
import {
  allocateToolRowId,
  type ChatMessage,
  type ToolCallMessage,
  toolEventArgs,
  upsertToolResultAfterCall,
} from '../../rows/index.ts';
import type { Rows } from '../transcript.ts';

const isSubagent = (callId: string): boolean => callId.startsWith('subagent:');

/** A message with which the user steered the running turn. The turn's calls go on behind it. */
const isLiveRedirectBubble = (row: ChatMessage): boolean => row.role === 'user' && row.id.startsWith('user-redirect-');

/** Opens or updates the call's row, and puts its result after it. */
export function appendToolEvent(rows: Rows, event: ChatToolEvent, now: number, turnId: string | undefined): Rows {
  const index = findToolCallIndex(rows, event);
  const known = rows[index];
  if (known?.kind !== 'tool_call') {
    return withResult([...rows, newCallRow(rows, event, now, turnId)], rows.length, event);
  }
  return withResult(rows.with(index, updatedCallRow(known, event)), index, event);
}

function withResult(rows: Rows, callIndex: number, event: ChatToolEvent): Rows {
  if (!event.result || hasMatchingToolResult(rows, event.callId, event.result.trim())) return rows;
  return upsertToolResultAfterCall(rows, callIndex, event);
}

/** Calls belong to one question. Only delegated tasks may outlive it. */
export function findToolCallIndex(rows: Rows, event: ChatToolEvent): number {
  for (let index = rows.length - 1; index >= 0; index--) {
    const row = rows[index];
    if (!row) break;
    if (row.role === 'user' && !isLiveRedirectBubble(row) && !isSubagent(event.callId)) break;
    if (row.kind === 'tool_call' && isSameCall(row, event)) return index;
  }
  return -1;
}

function isSameCall(row: ToolCallMessage, event: ChatToolEvent): boolean {
  // The engine named no call: it means the one of that name that still runs.
  if (!event.hasStableCallId && event.status !== 'running') return row.name === event.name && row.status === 'running';
  return row.callId === event.callId && (!isSubagent(row.callId) || row.liveDelegationId === event.delegationId);
}

function hasMatchingToolResult(rows: Rows, callId: string, content: string): boolean {
  const start = rows.findLastIndex((row) => row.role === 'user' && !isLiveRedirectBubble(row));
  return rows.some(
    (row, index) => index > start && row.kind === 'tool_result' && row.callId === callId && row.content === content,
  );
}

function newCallRow(rows: Rows, event: ChatToolEvent, now: number, turnId: string | undefined): ToolCallMessage {
  return {
    id: allocateToolRowId(`tool-${event.callId}`, rows),
    role: 'agent',
    kind: 'tool_call',
    callId: event.callId,
    name: event.name,
    args: toolEventArgs(event),
    ...details(event),
    ...(turnId !== undefined && { turnId }),
    ...(isSubagent(event.callId) && {
      liveSubagentEvent: true as const,
      liveStartedAtMs: now,
      liveActivity: event.activity ? [event.activity] : [],
      ...(event.delegationId && { liveDelegationId: event.delegationId }),
    }),
  };
}

function updatedCallRow(row: ToolCallMessage, event: ChatToolEvent): ToolCallMessage {
  // A delegated task says in its arguments what it is at; a tool's arguments stand once they are known.
  const args = isSubagent(row.callId) || !row.args ? toolEventArgs(event) : event.args;
  const news = event.activity && event.activity !== row.liveActivity?.at(-1);
  return {
    ...row,
    ...(args && { args }),
    ...details(event),
    ...(news && { liveActivity: [...(row.liveActivity ?? []), event.activity as string] }),
  };
}

function details(event: ChatToolEvent): Partial<ToolCallMessage> {
  const { status, displayPreview, displayTarget, durationSeconds, resultSummary } = event;
  return {
    status,
    ...(displayPreview && { displayPreview }),
    ...(displayTarget && { displayTarget }),
    ...(durationSeconds !== undefined && { durationSeconds }),
    ...(resultSummary !== undefined && { resultSummary }),
  };
}
