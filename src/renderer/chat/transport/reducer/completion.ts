import { type ChatTurn, isBubbleMessage, isSaidIntoTurn } from '../../rows/index.ts';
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

  const row = rows[index];
  const told = toldBefore(streamed, index, text, turn);
  if (isAssistantBubble(row)) {
    const content = told === '' ? text : textAfter(text, told);
    return rows.with(index, { ...row, content, pending: false, ...stamp(turn, row) });
  }
  if (told === words(text)) return rows;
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

const words = (said: string): string => said.replace(/\s+/g, '');

/**
 * The words of the answer that stand in earlier bubbles: the model thought in between, or the user said something into
 * the turn. With what `last` holds they must be the answer's beginning.
 */
function toldBefore(rows: Rows, last: number, text: string, turn: ChatTurn | null | undefined): string {
  const whole = words(text);
  const row = rows[last];
  const streamed = isAssistantBubble(row) ? words(row.content) : '';
  let told = '';
  let said = '';
  let pieces = 0;
  let afterStep = false;
  for (let index = (last === -1 ? rows.length : last) - 1; index >= 0 && said.length < whole.length; index--) {
    const row = rows[index];
    if (!row || (row.role === 'user' && !isSaidIntoTurn(row))) break;
    afterStep ||= row.kind === 'tool_call';
    if (!isAssistantBubble(row) || row.sealed || !takesTextOf(row, turn)) continue;
    said = words(row.content) + said;
    pieces++;
    // After a step an answer may be just what was said before it.
    const isRepeated = last === -1 && afterStep && pieces === 1;
    if (!isRepeated && whole.startsWith(said + streamed)) told = said;
  }
  return told;
}

function textAfter(text: string, told: string): string {
  let at = 0;
  for (let left = told.length; left > 0; at++) if (/\S/.test(text[at] ?? 'x')) left--;
  return text.slice(at).trimStart();
}

export function completeAssistantBubbles(rows: Rows): Rows {
  if (!rows.some((row) => isBubbleMessage(row) && row.pending)) return rows;
  return rows.map((row) => (isAssistantBubble(row) && row.pending ? { ...row, pending: false } : row));
}
