import type { ChatToolEvent } from '../../../../shared/chat/tool-event.ts';
import {
  allocateToolRowId,
  type ChatMessage,
  insertRow,
  isSaidIntoTurn,
  mayHold,
  putToolResult,
  type ToolCallMessage,
  toolEventArgs,
} from '../../rows/index.ts';
import type { Rows } from '../transcript.ts';

const isSubagent = (callId: string): boolean => callId.startsWith('subagent:');

/**
 * Opens or updates the call's row, and puts its result after it: in place, since a turn may have tens of thousands. What
 * stands below the turn begins at `end`.
 */
export function takeToolEvent(
  rows: ChatMessage[],
  event: ChatToolEvent,
  now: number,
  turnId: string | undefined,
  end = rows.length,
): void {
  const index = findToolCallIndex(rows, event, turnId, end);
  const known = rows[index];
  if (known?.kind === 'tool_call') rows[index] = updatedCallRow(known, event);
  else insertRow(rows, end, newCallRow(rows, event, now, turnId));
  takeResult(rows, known ? index : end, event);
}

/** The same for rows that others hold. */
export function appendToolEvent(rows: Rows, event: ChatToolEvent, now: number, turnId: string | undefined): Rows {
  const next = [...rows];
  takeToolEvent(next, event, now, turnId);
  return next;
}

function takeResult(rows: ChatMessage[], callIndex: number, event: ChatToolEvent): void {
  const content = event.result?.trim();
  const isKnown = (row: ChatMessage) =>
    row.kind === 'tool_result' && row.callId === event.callId && row.content === content;
  if (content && !rows.slice(callIndex + 1).some(isKnown)) putToolResult(rows, callIndex, event);
}

/**
 * Calls belong to one turn, in which the user may have spoken, too: to steer, or to answer what the call asked. An
 * engine may use a call's id again in a later turn. Only delegated tasks outlive theirs.
 */
function findToolCallIndex(rows: Rows, event: ChatToolEvent, turnId: string | undefined, end: number): number {
  if (event.hasStableCallId && !mayHold(rows, event.callId)) return -1;
  let sameTurn = true;
  for (let index = end - 1; index >= 0; index--) {
    const row = rows[index];
    if (row?.role === 'user' && !isSaidIntoTurn(row)) sameTurn = false;
    if (row?.kind !== 'tool_call' || !isSameCall(row, event)) continue;
    const isOwn = sameTurn || isSubagent(event.callId) || (turnId !== undefined && row.turnId === turnId);
    if (isOwn || isUnheardCall(row, event)) return index;
  }
  return -1;
}

/** The line was lost while it ran, and another turn follows the engine since: only the call's end comes now. */
const isUnheardCall = (row: ToolCallMessage, event: ChatToolEvent): boolean =>
  event.hasStableCallId && event.status !== 'running' && row.status === 'running' && row.observationEnded === true;

function isSameCall(row: ToolCallMessage, event: ChatToolEvent): boolean {
  // The engine named no call: it means the one of that name that still runs.
  if (!event.hasStableCallId && event.status !== 'running') return row.name === event.name && row.status === 'running';
  return row.callId === event.callId && (!isSubagent(row.callId) || row.liveDelegationId === event.delegationId);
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
  const { observationEnded, ...heard } = row;
  // A delegated task says in its arguments what it is at; a tool's arguments stand once they are known.
  const args = isSubagent(row.callId) || !row.args ? toolEventArgs(event) : event.args;
  const news = event.activity && event.activity !== row.liveActivity?.at(-1);
  return {
    ...(event.status === 'running' ? row : heard),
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
