import { type ChatTurn, isBubbleMessage } from '../../rows/index.ts';
import type { Rows } from '../transcript.ts';
import { isAssistantBubble, newBubble, stamp, takesTextOf } from './assistant.ts';
import { removeDuplicateReasoning } from './reasoning.ts';

/** Puts the whole answer in place of what was streamed of it, or at the end when nothing fitting was streamed. */
export function completeAssistantWithFinalText(
  given: Rows,
  finalText: string,
  turn: ChatTurn | null | undefined,
  now: number,
  responsePreviewed = false,
): Rows {
  const text = finalText.trim();
  if (text === '') return completeAssistantBubbles(given);
  const streamed = removeDuplicateReasoning(given, text, turn);
  const index = streamedAnswer(streamed, turn);
  const rows = completeAssistantBubbles(streamed);

  const last = rows.at(-1);
  const preview = responsePreviewed && isAssistantBubble(last) && last.sealed && text.startsWith(last.content.trim());
  if (preview && (last.turnId === undefined || last.turnId === turn?.turnId)) {
    return rows.with(-1, { ...last, content: text, pending: false });
  }

  if (standsInPieces(streamed, text, turn)) return rows;
  const row = rows[index];
  if (isAssistantBubble(row)) return rows.with(index, { ...row, content: text, pending: false, ...stamp(turn, row) });
  return [...rows, newBubble(`agent-dashboard-${now}-${rows.length}`, finalText, turn, { pending: false })];
}

/** The bubble that holds the beginning of the turn's last words; -1 when there is none, or a step follows it. */
function streamedAnswer(rows: Rows, turn: ChatTurn | null | undefined): number {
  for (let index = rows.length - 1; index >= 0; index--) {
    const row = rows[index];
    if (!row || row.role === 'user') break;
    if (row.kind === 'tool_call' || row.kind === 'tool_result' || row.kind === 'reasoning') break;
    if (isAssistantBubble(row) && !row.sealed && takesTextOf(row, turn)) return index;
  }
  return -1;
}

/** Whether the bubbles at the end, between which the model thought, are together the whole answer. */
function standsInPieces(rows: Rows, text: string, turn: ChatTurn | null | undefined): boolean {
  const words = (said: string) => said.replace(/\s+/g, '');
  const whole = words(text);
  let said = '';
  let pieces = 0;
  for (let index = rows.length - 1; index >= 0 && said.length < whole.length; index--) {
    const row = rows[index];
    if (!row || row.role === 'user') break;
    if (!isAssistantBubble(row) || row.sealed || !takesTextOf(row, turn)) continue;
    said = words(row.content) + said;
    pieces++;
  }
  return pieces > 1 && said === whole;
}

export function completeAssistantBubbles(rows: Rows): Rows {
  if (!rows.some((row) => isBubbleMessage(row) && row.pending)) return rows;
  return rows.map((row) => (isAssistantBubble(row) && row.pending ? { ...row, pending: false } : row));
}
