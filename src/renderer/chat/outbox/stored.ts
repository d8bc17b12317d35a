import type { KeptMessage } from '../../../shared/chat/sent-message.ts';
import { normalizeBubbleContentForMatch } from '../../../shared/history/prompt-text.ts';
import {
  type BubbleMessage,
  type ChatMessage,
  historyIdOf,
  isBubbleMessage,
  withoutCarriedOver,
} from '../rows/index.ts';

/** How far another machine's clock may be behind ours, in seconds. Only what earlier versions kept goes by time. */
export const CLOCK_SLACK = { here: 0.05, elsewhere: 60 };

type Sent = Pick<KeptMessage, 'text' | 'prompt' | 'sentAt' | 'place' | 'hasLeft'>;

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
  isHere: boolean,
): Message[] {
  const slack = isHere ? CLOCK_SLACK.here : CLOCK_SLACK.elsewhere;
  const questions = rows.filter(isStoredQuestion).map((row) => ({
    id: historyIdOf(row),
    words: normalizeBubbleContentForMatch(row.content),
    until: endOf(row.timestamp ?? 0),
  }));
  const used = new Set<object>();
  return messages.filter((message) => {
    const { place, sentAt } = message;
    const words = wordsOf(message);
    const own = questions
      .filter((it) => it.words === words && (place ? it.id > place.after : it.until >= sentAt - slack))
      .slice(place?.taken)
      .find((it) => !used.has(it));
    if (own) used.add(own);
    return own !== undefined || (message.hasLeft === 'into-turn' && isToldWithStep(message, rows));
  });
}

/** Some engines put what is said into a turn below the result of its next step. */
function isToldWithStep({ text, place }: Sent, rows: readonly ChatMessage[]): boolean {
  const after = place?.after ?? Infinity;
  const lines = (words: string) => `\n${words.trim()}\n`;
  const idOf = (result: string) => Number(result.replace('db-tr-', ''));
  return rows.some(
    (row) => row.kind === 'tool_result' && idOf(row.id) > after && lines(row.content).includes(lines(text)),
  );
}

/** The last question among these rows that the engine has stored; 0 for none. */
export function lastQuestion(rows: readonly ChatMessage[]): number {
  const last = rows.findLast(isStoredQuestion);
  return last ? historyIdOf(last) : 0;
}

const isStoredQuestion = (row: ChatMessage): row is BubbleMessage =>
  isBubbleMessage(row) && row.role === 'user' && !row.delegationCompletion && historyIdOf(row) > 0;

/** A time in whole seconds stands for any moment of its second. */
const endOf = (time: number): number => (Number.isInteger(time) ? time + 1 : time);

/**
 * Both parts of a conversation that was compressed. The turn that ran meanwhile went along, and stands in the second
 * part again, below the summary.
 */
export function joinParts(earlier: readonly ChatMessage[], later: readonly ChatMessage[]): ChatMessage[] {
  const copied = earlier.length - withoutCarriedOver(earlier, later).length;
  return [...earlier, ...later.toSpliced(1, copied)];
}
