import type { KeptMessage } from '../../../shared/chat/sent-message.ts';
import type { HistoryItem } from '../../../shared/history/items.ts';
import { normalizeBubbleContentForMatch } from '../../../shared/history/prompt-text.ts';

/**
 * Which of these messages a conversation holds. Each of its questions answers for one message, for people say "go on"
 * many times. `slack` is how far the clock of the engine's machine may be behind ours, in seconds.
 */
export function storedMessages<Message extends Pick<KeptMessage, 'text' | 'prompt' | 'sentAt'>>(
  messages: readonly Message[],
  items: readonly HistoryItem[],
  slack: number,
): Message[] {
  const questions = items.flatMap((item) =>
    item.kind === 'user' && item.id > 0 && !item.delegationCompletion
      ? [{ words: normalizeBubbleContentForMatch(item.content), until: endOf(item.timestamp ?? 0) }]
      : [],
  );
  return messages.filter(({ text, prompt = text, sentAt }) => {
    const words = normalizeBubbleContentForMatch(prompt);
    const at = questions.findIndex((question) => question.words === words && question.until >= sentAt - slack);
    return at !== -1 && questions.splice(at, 1).length > 0;
  });
}

/** A time in whole seconds stands for any moment of its second. */
const endOf = (time: number): number => (Number.isInteger(time) ? time + 1 : time);
