import {
  type BubbleMessage,
  type ChatMessage,
  type ChatTurn,
  isBubbleMessage,
  isSaidIntoTurn,
  type ToolCallMessage,
} from '../../conversation/index.ts';
import { isAside } from './place.ts';
import { allocateToolRowId, insertAt } from './tools.ts';

type TurnKey = Pick<ChatTurn, 'turnId' | 'userId' | 'startIndex'>;

/** Index of the turn's user row, -1 for none. */
function findActiveUserIndex(rows: readonly ChatMessage[], turn: TurnKey): number {
  return rows.findLastIndex((row) => row.id === turn.userId);
}

/** Index of the turn's latest agent bubble, -1 while it has none. */
function findActiveAssistantIndex(rows: readonly ChatMessage[], turn: TurnKey): number {
  const start = turnStart(rows, turn);
  for (let index = activeTurnInsertIndex(rows, turn) - 1; index >= start; index--) {
    const row = rows[index];
    if (!row || !isBubbleMessage(row) || row.role !== 'agent') continue;
    if (row.turnId === undefined || row.turnId === turn.turnId) return index;
  }
  return -1;
}

/** Where a reply to the turn's question goes when it has no agent bubble: after all that belongs to the turn. */
function activeTurnInsertIndex(rows: readonly ChatMessage[], turn: TurnKey): number {
  return turnEnd(rows, turn, turnStart(rows, turn));
}

/** A turn that the engine started by itself has no user row: it begins where the transcript ended. */
function turnStart(rows: readonly ChatMessage[], turn: TurnKey): number {
  const user = findActiveUserIndex(rows, turn);
  return user === -1 ? Math.min(turn.startIndex, rows.length) : user + 1;
}

/** What the user says into a turn doesn't end it. */
function turnEnd(rows: readonly ChatMessage[], turn: TurnKey, start: number): number {
  const last = rows.findLastIndex((row) => 'turnId' in row && row.turnId === turn.turnId);
  const next = rows.findIndex((row, index) => index >= start && index > last && beginsTurn(row));
  return next === -1 ? rows.length : next;
}

const beginsTurn = (row: ChatMessage) => isAside(row) || (row.role === 'user' && !isSaidIntoTurn(row));

/** Marks the running tool calls of a turn that has ended: no result will come for them. */
export function closeToolObservations(rows: readonly ChatMessage[], turn?: TurnKey | null): ChatMessage[] {
  const start = turn ? turnStart(rows, turn) : rows.findLastIndex((row) => row.role === 'user') + 1;
  const end = turn ? turnEnd(rows, turn, start) : rows.length;

  const answered = new Set<string>();
  for (const row of rows.slice(start, end)) if (row.kind === 'tool_result') answered.add(row.callId);
  return rows.map((row, index) =>
    index >= start && index < end && row.kind === 'tool_call' && isAbandoned(row, answered)
      ? { ...row, observationEnded: true as const }
      : row,
  );
}

function isAbandoned(call: ToolCallMessage, answered: ReadonlySet<string>): boolean {
  const isSubagent = call.liveSubagentEvent || call.callId.startsWith('subagent:');
  return call.status === 'running' && !answered.has(call.callId) && !isSubagent;
}

/** Shows the turn as stopped by the user. */
export function markActiveTurnInterrupted(rows: readonly ChatMessage[], turn: ChatTurn): ChatMessage[] {
  return withActiveAssistant(closeToolObservations(rows, turn), turn, 'stopped', {
    interrupted: true,
    pending: false,
    localOnly: true,
  });
}

/** Whether a row shows that a model was at work here: its words, thoughts or steps. What only this interface knows doesn't. */
export const isFromModel = (row: ChatMessage): boolean =>
  row.role === 'agent' && !(isBubbleMessage(row) && (row.localOnly || row.content.trim() === ''));

/** Whether nothing here tells how the last turn ended. */
export function isEndUnknown(rows: readonly ChatMessage[]): boolean {
  const last = rows.findLast((row) => !isAside(row) && row.kind !== 'goal_status' && row.kind !== 'context_compaction');
  if (!last) return false;
  return !isBubbleMessage(last) || last.role === 'user' || last.outcomeUnknown === true;
}

/** Says so at the question of a turn that has ended well and left nothing to see but thoughts. */
export function markUnanswered(rows: readonly ChatMessage[], turn: TurnKey): readonly ChatMessage[] {
  const index = findActiveUserIndex(rows, turn);
  const question = rows[index];
  if (!question || !isBubbleMessage(question)) return rows;
  const said = rows.slice(index + 1, turnEnd(rows, turn, index + 1));
  const isSilent = said.every((row) => row.role === 'user' || row.kind === 'reasoning' || isBlank(row));
  return isSilent ? rows.with(index, { ...question, historyNoReply: true }) : rows;
}

/** An answer has come, or may still. */
export function withoutNoReply(row: ChatMessage): ChatMessage {
  if (!isBubbleMessage(row) || !row.historyNoReply) return row;
  const { historyNoReply, ...asked } = row;
  return asked;
}

const isBlank = (row: ChatMessage) =>
  isBubbleMessage(row) && !(row.content.trim() || row.error || row.interrupted || row.attachments);

/** Lays `change` over the turn's agent bubble; a turn without one gets an empty bubble for it. */
export function withActiveAssistant(
  rows: readonly ChatMessage[],
  turn: ChatTurn,
  idPrefix: string,
  change: Partial<BubbleMessage>,
): ChatMessage[] {
  const index = findActiveAssistantIndex(rows, turn);
  const row = rows[index];
  if (row && isBubbleMessage(row)) return rows.with(index, { ...row, turnId: row.turnId ?? turn.turnId, ...change });
  const id = allocateToolRowId(`${idPrefix}-${Date.now()}`, rows);
  const bubble: BubbleMessage = { id, role: 'agent', content: '', turnId: turn.turnId, ...change };
  return insertAt(rows, activeTurnInsertIndex(rows, turn), [bubble]);
}
