import { type BubbleMessage, type ChatMessage, type ChatTurn, isBubbleMessage } from '../../rows/index.ts';
import { type Payload, trimmedText } from '../payloads/text.ts';
import type { Rows } from '../transcript.ts';

/** A bubble into which nothing more is written. */
export const DONE = { pending: false, sealed: true };

/** A finished piece of an answer that goes on after it. */
interface InterimAssistant {
  text: string;
  alreadyStreamed: boolean;
}

export const isAssistantBubble = (row: ChatMessage | undefined): row is BubbleMessage =>
  row !== undefined && isBubbleMessage(row) && row.role === 'agent';

/**
 * Whether the turn's text may go into this bubble. One without a turn is a stored answer, unless it is still being
 * written: a turn that the engine starts by itself must not write into it.
 */
export function takesTextOf(bubble: BubbleMessage, turn: ChatTurn | null | undefined): boolean {
  if (bubble.error) return false;
  return bubble.turnId === undefined ? bubble.pending === true : !turn || bubble.turnId === turn.turnId;
}

export function appendAssistantDelta(rows: Rows, chunk: string, turn: ChatTurn | null | undefined, now: number): Rows {
  if (chunk === '') return rows;
  const last = rows.at(-1);
  if (isAssistantBubble(last) && !last.sealed && takesTextOf(last, turn)) {
    return rows.with(-1, { ...last, content: last.content + chunk, pending: true, ...stamp(turn, last) });
  }
  return [...rows, newBubble(`agent-dashboard-${now}-${rows.length}`, chunk, turn, { pending: true })];
}

export function parseInterimAssistant(payload: Payload): InterimAssistant | undefined {
  const text = trimmedText(payload, 'text');
  return text === '' ? undefined : { text, alreadyStreamed: payload.already_streamed === true };
}

export function appendInterimAssistant(rows: Rows, text: string, turn: ChatTurn | null | undefined, now: number): Rows {
  const last = rows.at(-1);
  if (isAssistantBubble(last) && last.sealed && last.content === text) return rows;
  return [...rows, newBubble(`agent-interim-${now}-${rows.length}`, text, turn, DONE)];
}

export function newBubble(
  id: string,
  content: string,
  turn: ChatTurn | null | undefined,
  state: Pick<BubbleMessage, 'pending' | 'sealed'>,
): BubbleMessage {
  return { id, role: 'agent', content, ...state, ...stamp(turn) };
}

export function stamp(turn: ChatTurn | null | undefined, bubble?: BubbleMessage): Pick<BubbleMessage, 'turnId'> {
  const turnId = bubble?.turnId ?? turn?.turnId;
  return turnId === undefined ? {} : { turnId };
}
