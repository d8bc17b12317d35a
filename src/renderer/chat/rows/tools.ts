import type { ChatMessage, ToolResultMessage } from '../../conversation/index.ts';
import { insertRow, mayHold } from './marks.ts';

/** What a live tool event says that its rows need. */
interface ToolRowEvent {
  callId?: string;
  name?: string;
  args?: string;
  preview?: string;
  label?: string;
  result?: string;
  outcome?: 'failed';
  resultTruncated?: boolean;
}

export function toolEventArgs(event: ToolRowEvent): string {
  return event.args || event.preview || event.label || '';
}

export function insertAt(rows: readonly ChatMessage[], index: number, added: readonly ChatMessage[]): ChatMessage[] {
  return rows.toSpliced(index, 0, ...added);
}

/** `base`, or a form of it that no row has yet. The engine may use a call id again in a later turn. */
export function allocateToolRowId(base: string, rows: readonly ChatMessage[]): string {
  if (!mayHold(rows, base)) return base;
  const taken = new Set(rows.map((row) => row.id));
  if (!taken.has(base)) return base;
  const scope = rows.findLast((row) => row.role === 'user')?.id ?? 'unscoped';
  const scoped = `${base}:${JSON.stringify(scope)}`;
  let id = scoped;
  for (let count = 1; taken.has(id); count++) id = `${scoped}:${count}`;
  return id;
}

/** Puts a call's result right after it, or in place of an earlier result of the same call. */
export function putToolResult(rows: ChatMessage[], callIndex: number, event: ToolRowEvent): void {
  const content = event.result?.trim();
  if (!content) return;
  const call = rows[callIndex];
  const known = call?.kind === 'tool_call' ? call : undefined;
  const callId = known?.callId || event.callId || '';
  const result: Omit<ToolResultMessage, 'id'> = {
    role: 'agent',
    kind: 'tool_result',
    callId,
    name: event.name || known?.name || 'tool',
    content,
    ...(event.outcome && { outcome: event.outcome }),
    ...(event.resultTruncated && { contentTruncated: true }),
  };
  const earlier = findToolResultIndex(rows, callId, callIndex);
  const row = rows[earlier];
  if (row) rows[earlier] = { ...result, id: row.id };
  else insertRow(rows, callIndex + 1, { ...result, id: allocateToolRowId(`tool-result-${callId}`, rows) });
}

/** Looks behind the call only: an earlier turn may have used the same call id. */
function findToolResultIndex(rows: readonly ChatMessage[], callId: string, callIndex: number): number {
  for (let index = callIndex + 1; index < rows.length; index += 1) {
    const row = rows[index];
    if (row?.kind === 'tool_result' && row.callId === callId) return index;
  }
  return -1;
}
