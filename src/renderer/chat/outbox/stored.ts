import type { KeptMessage } from '../../../shared/chat/sent-message.ts';
import { normalizeBubbleContentForMatch } from '../../../shared/history/prompt-text.ts';
import {
  type BubbleMessage,
  type ChatMessage,
  historyIdOf,
  isBubbleMessage,
  withoutCarriedOver,
} from '../rows/index.ts';

type Sent = Pick<KeptMessage, 'text' | 'prompt' | 'place' | 'hasLeft'>;

/** What tells a message in the store: the words that the engine got. */
export const wordsOf = ({ text, prompt = text }: Pick<Sent, 'text' | 'prompt'>): string =>
  normalizeBubbleContentForMatch(prompt);

/**
 * Which of these messages a conversation holds. People say "go on" many times, so each question answers for one
 * message, and those that were taken before it have theirs already.
 */
export function storedMessages<Message extends Sent>(
  messages: readonly Message[],
  rows: readonly ChatMessage[],
): Message[] {
  const questions = rows.filter(isStoredQuestion).map((row) => ({
    id: historyIdOf(row),
    words: normalizeBubbleContentForMatch(row.content),
  }));
  const used = new Set<object>();
  return messages.filter((message) => {
    const { after, taken } = message.place;
    const words = wordsOf(message);
    const own = questions
      .filter((it) => it.words === words && it.id > after)
      .slice(taken)
      .find((it) => !used.has(it));
    if (own) used.add(own);
    return own !== undefined || (message.hasLeft === 'into-turn' && isToldWithStep(message, rows));
  });
}

/** Some engines put what is said into a turn below the result of its next step. */
function isToldWithStep({ text, place }: Sent, rows: readonly ChatMessage[]): boolean {
  const lines = (words: string) => `\n${words.trim()}\n`;
  const idOf = (result: string) => Number(result.replace('db-tr-', ''));
  return rows.some(
    (row) => row.kind === 'tool_result' && idOf(row.id) > place.after && lines(row.content).includes(lines(text)),
  );
}

/** The last question among these rows that the engine has stored; 0 for none. */
export function lastQuestion(rows: readonly ChatMessage[]): number {
  const last = rows.findLast(isStoredQuestion);
  return last ? historyIdOf(last) : 0;
}

const isStoredQuestion = (row: ChatMessage): row is BubbleMessage =>
  isBubbleMessage(row) && row.role === 'user' && !row.delegationCompletion && historyIdOf(row) > 0;

/**
 * Both parts of a conversation that was compressed. The turn that ran meanwhile went along, and stands in the second
 * part again, below the summary.
 */
export function joinParts(earlier: readonly ChatMessage[], later: readonly ChatMessage[]): ChatMessage[] {
  const copied = earlier.length - withoutCarriedOver(earlier, later).length;
  return [...earlier, ...later.toSpliced(1, copied)];
}
