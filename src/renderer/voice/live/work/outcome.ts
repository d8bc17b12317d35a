/** Reads from a chat's rows how a task's turn stands. */
import {
  type BubbleMessage,
  type ChatMessage,
  isSaidIntoTurn,
  type ToolCallMessage,
} from '../../../conversation/index.ts';

type TurnStand =
  { is: 'completed'; text: string } | { is: 'failed' | 'interrupted' } | { is: 'running'; tool?: ToolCallMessage };

/**
 * Judges by the last closing text of the turn. Whatever isn't clearly over counts as running, so a
 * caller asks again after the next change.
 */
export function turnStand(rows: readonly ChatMessage[], busy: boolean, turnId: string): TurnStand {
  const own = rows.filter((row) => 'turnId' in row && row.turnId === turnId);
  const final = own.findLast(isLastWord);
  // A row that starts another turn. Asides and words said into a running turn don't count, though
  // they carry other turn ids.
  const beginsNext = (row: ChatMessage) =>
    !row.kind && row.role === 'user' && !row.aside && row.turnId && row.turnId !== turnId && !isSaidIntoTurn(row);

  // While the chat is busy, a text may still be followed by more, so it counts as final only when
  // a later turn has begun after it.
  if (final && (!busy || rows.slice(rows.indexOf(final) + 1).some(beginsNext))) {
    if (final.error) return { is: 'failed' };
    if (final.interrupted) return { is: 'interrupted' };
    // An empty text, or one that only stands locally, falls through to running.
    if (final.content.trim() && !final.localOnly) return { is: 'completed', text: final.content.trim() };
  }
  const tool = own.findLast((row) => row.kind === 'tool_call');
  return { is: 'running', tool: tool?.status === 'running' ? tool : undefined };
}

/** A sealed text is one said on the way, unless the turn broke off with it. */
function isLastWord(row: ChatMessage): row is BubbleMessage {
  if (row.kind || row.role !== 'agent' || row.spoken || row.pending || row.isSlashLoader || row.delegationCompletion)
    return false;
  return !row.sealed || Boolean(row.error || row.interrupted);
}
