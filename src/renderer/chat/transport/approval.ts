import type { ToolCallMessage } from '../rows/index.ts';
import type { Rows } from './transcript.ts';
import type { ApprovalRequest } from './types.ts';

const isRunning = (row: Rows[number]): row is ToolCallMessage =>
  row.kind === 'tool_call' && row.status === 'running' && !row.observationEnded;

export const hasRunningStep = (rows: Rows): boolean => rows.some(isRunning);

/** What the user is asked to allow, in the engine's own words. Of two texts that say the same one is enough. */
export function approvalRequest(rows: Rows, reason: string, command: string): ApprovalRequest {
  const text = reason.includes(command) ? reason : [reason, command].filter(Boolean).join('\n');
  const callId = stepOf(rows, command)?.callId;
  return { id: crypto.randomUUID(), text, ...(callId && { callId }) };
}

/** The step that waits for the answer. */
function stepOf(rows: Rows, command: string): ToolCallMessage | undefined {
  const running = rows.filter(isRunning);
  const inArguments = JSON.stringify(command).slice(1, -1);
  const own = running.findLast(({ args }) => command !== '' && (args.includes(command) || args.includes(inArguments)));
  return own ?? (running.length === 1 ? running[0] : undefined);
}

/** The step failed because the user refused it, which is no failure to them. */
export function markDenied(rows: Rows, { callId }: ApprovalRequest): Rows {
  const index = rows.findLastIndex((row) => row.kind === 'tool_call' && callId !== undefined && row.callId === callId);
  const row = rows[index];
  return row?.kind === 'tool_call' ? rows.with(index, { ...row, denied: true as const }) : rows;
}
