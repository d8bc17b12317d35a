import {
  type BubbleMessage,
  type ChatMessage,
  isAssistantTerminalLocal,
  isBubbleMessage,
} from '../../../conversation/index.ts';
import { beginsExchange, isAside } from '../place.ts';

/**
 * How an exchange ended is said once: a turn whose connection was lost can be taken up again, and then be lost once more
 * or end otherwise.
 */
export function withoutOvertakenDoubts(rows: readonly ChatMessage[]): ChatMessage[] {
  let isEnded = false;
  const kept = rows.toReversed().flatMap((row) => {
    if (isAside(row)) return [row];
    if (isEnded && isBubbleMessage(row) && row.outcomeUnknown) return withoutEnding(row);
    isEnded = !beginsExchange(row) && (isEnded || isAssistantTerminalLocal(row));
    return [row];
  });
  return kept.reverse();
}

/** What the bubble said before it failed or was stopped, to be paired like any answer. */
export function withoutEnding({
  error,
  passing,
  errorAction,
  interrupted,
  localOnly,
  outcomeUnknown,
  ...said
}: BubbleMessage): ChatMessage[] {
  return said.content.trim() === '' ? [] : [said];
}
