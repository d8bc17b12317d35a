import { fieldsOf, jsonOf, textOf } from '../../../shared/record.ts';
import { type ChatMessage, isBubbleMessage, type ToolCallMessage, type ToolResultMessage } from '../rows/index.ts';

type Rows = readonly ChatMessage[];

export const isChildId = (callId: string): boolean => callId.startsWith('subagent:');

export const isChildCall = (row: ChatMessage): row is ToolCallMessage =>
  row.kind === 'tool_call' && isChildId(row.callId);

/** The call by which the agent hands out tasks. */
export const isParentCall = (row: ChatMessage): boolean =>
  row.kind === 'tool_call' && row.name === 'delegate_task' && !isChildId(row.callId);

export const isAgentAnswer = (row: ChatMessage): boolean =>
  isBubbleMessage(row) && row.role === 'agent' && row.aside === undefined && row.content.trim() !== '';

/** Id of the batch whose end the row tells. */
export const completedBatchId = (row: ChatMessage): string | undefined =>
  isBubbleMessage(row) ? row.delegationCompletion?.delegationId : undefined;

export const parentDelegationCalls = (rows: Rows): ToolCallMessage[] =>
  rows.filter((row) => row.kind === 'tool_call').filter(isParentCall);

export function resultForCall(rows: Rows, call: ToolCallMessage): ToolResultMessage | undefined {
  const at = rows.indexOf(call);
  for (let index = at + 1; at !== -1 && index < rows.length; index++) {
    const row = rows[index];
    if (row?.kind === 'tool_result' && row.callId === call.callId) return row;
  }
  return undefined;
}

/** What a call's result says of tasks that go on in the background; nothing when it is no such receipt. */
export function backgroundDispatch(
  result?: ToolResultMessage,
): { delegationId: string; itemCount: number } | undefined {
  const { status, mode, delegation_id: id, count } = resultFields(result);
  if (status !== 'dispatched' || mode !== 'background') return undefined;
  const itemCount = Number.isSafeInteger(count) && Number(count) > 0 ? Number(count) : 1;
  return { delegationId: textOf(id), itemCount };
}

/** Empty unless the call's tasks run in the background. */
export const batchIdForCall = (rows: Rows, call: ToolCallMessage): string =>
  backgroundDispatch(resultForCall(rows, call))?.delegationId ?? '';

/** The calls whose background tasks haven't been reported as ended, and still may be, in order. */
export function unfinishedBatches(rows: Rows): { call: ToolCallMessage; batchId: string }[] {
  const batches = parentDelegationCalls(rows)
    .filter((call) => !call.observationEnded)
    .map((call) => ({ call, batchId: batchIdForCall(rows, call) }));
  if (batches.length === 0) return batches;
  const over = new Set(['', ...rows.flatMap((row) => completedBatchId(row) ?? [])]);
  return batches.filter(({ batchId }) => !over.has(batchId));
}

/** For an engine that is gone, or at rest: nobody will report the end of what is unfinished. */
export function abandonBatches(rows: Rows): Rows {
  const calls = new Set(unfinishedBatches(rows).map(({ call }) => call));
  if (calls.size === 0) return rows;
  return rows.map((row) =>
    row.kind === 'tool_call' && calls.has(row) ? { ...row, observationEnded: true as const } : row,
  );
}

export interface OutcomeCounts {
  completedCount: number;
  failedCount: number;
  endedCount: number;
}

/** How tasks ended that ran before their call returned. What can't be read counts as one that ended somehow. */
export function foregroundCounts(result: ToolResultMessage): OutcomeCounts {
  const { results } = resultFields(result);
  const statuses = Array.isArray(results) && results.length > 0 ? results.map((it) => it?.status) : [undefined];
  const count = (...names: string[]) => statuses.filter((status) => names.includes(status)).length;
  const completedCount = count('ok', 'completed', 'success');
  const failedCount = count('failed', 'error', 'timeout', 'interrupted');
  return { completedCount, failedCount, endedCount: statuses.length - completedCount - failedCount };
}

export function terminalStatus({ completedCount, failedCount, endedCount }: OutcomeCounts) {
  if (failedCount > 0) return completedCount > 0 ? 'partial' : 'failed';
  return completedCount > 0 && endedCount === 0 ? 'completed' : 'ended';
}

/** The rows that belong to one call: its results, its tasks in the background, their end, and the answer to that. */
export function messagesForDelegationBatch(rows: Rows, call: ToolCallMessage): ChatMessage[] {
  const at = rows.indexOf(call);
  if (at === -1) return [];
  const batchId = batchIdForCall(rows, call);
  const taken: ChatMessage[] = [call];
  const children = new Set<string>();
  let awaited: 'foreground' | 'completion' | undefined;
  for (const row of rows.slice(at + 1)) {
    if (row.kind === 'tool_call') {
      if (row.callId === call.callId) break;
      if (!isChildId(row.callId)) continue;
      // A later batch may give its tasks the same ids.
      if (batchId !== '' && row.liveDelegationId === batchId) children.add(row.callId);
      else children.delete(row.callId);
      if (children.has(row.callId)) taken.push(row);
    } else if (row.kind === 'tool_result') {
      if (row.callId === call.callId && batchId === '') awaited = 'foreground';
      if (row.callId === call.callId || children.has(row.callId)) taken.push(row);
    } else if (batchId !== '' && completedBatchId(row) === batchId) {
      taken.push(row);
      awaited = 'completion';
    } else if (row.role === 'user' && awaited === 'foreground') awaited = undefined;
    else if (awaited && isAgentAnswer(row)) {
      taken.push(row);
      awaited = undefined;
    }
  }
  return taken;
}

const resultFields = (result?: ToolResultMessage) => fieldsOf(jsonOf(result?.contentTruncated ? '' : result?.content));
