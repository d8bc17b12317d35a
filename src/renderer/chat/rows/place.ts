import {
  type BubbleMessage,
  type ChatMessage,
  type ChatTurn,
  isBubbleMessage,
  isSaidAs,
} from '../../conversation/index.ts';
import { mayHold } from './marks.ts';

/** A command, a side question or the answer to one: it stands in the transcript, but belongs to no turn. */
export const isAside = (row: ChatMessage): boolean => isBubbleMessage(row) && row.aside !== undefined;

/** The user's word on a request of the agent's, which the engine doesn't store as a message. */
const isDecision = (row: ChatMessage): boolean => isSaidAs(row, 'user-approve', 'user-deny');

/** Whether the engine's store begins a new exchange with this row. */
export const beginsExchange = (row: ChatMessage): boolean =>
  row.kind === 'process_notification' || (row.role === 'user' && !isDecision(row));

/** A row beside the conversation. Made while a turn runs, it stays below all that this turn still says. */
export function asideRow(
  row: Pick<BubbleMessage, 'id' | 'role' | 'content' | 'isSlashLoader'>,
  during: ChatTurn | null,
): BubbleMessage {
  return { ...row, timestamp: Date.now(), localOnly: true, aside: during ? { during: during.turnId } : {} };
}

/** Index of the first row that stays below the turn; the length of the transcript when there is none. */
export function endOfTurnRows(rows: readonly ChatMessage[], turn: ChatTurn | null | undefined): number {
  let end = rows.length;
  if (!turn || !mayHold(rows, turn.turnId)) return end;
  for (let index = end - 1; index >= 0 && rows[index]?.id !== turn.userId; index--) {
    const row = rows[index];
    if (row && isBubbleMessage(row) && row.aside?.during === turn.turnId) end = index;
  }
  return end;
}

/** The user has read what stands beside the turn, and goes on below it: from then on the turn does, too. */
export const withAsidesRead = (rows: readonly ChatMessage[]): readonly ChatMessage[] =>
  rows.some(isReadAside) ? rows.map((row) => (isReadAside(row) ? { ...row, aside: {} } : row)) : rows;

const isReadAside = (row: ChatMessage): boolean =>
  isBubbleMessage(row) && row.aside?.during !== undefined && !row.isSlashLoader;
