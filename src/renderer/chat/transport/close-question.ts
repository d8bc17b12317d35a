import { type QuestionEnd, resolveClarifyRequest } from './reducer/clarify.ts';
import { NOTHING_ASKED, type Tab } from './tab.ts';

/** Closes the question's card, and lets the tab work on if nothing else is asked. */
export function closeQuestion(tab: Tab, requestId: string, end?: QuestionEnd): void {
  tab.options.transcript.update((rows) => resolveClarifyRequest(rows, requestId, end));
  const { questions } = tab.asking;
  if (questions.includes(requestId)) tab.setAsking({ questions: questions.filter((it) => it !== requestId) });
}

/** The agent waits for no answer any more. */
export function withdrawQuestions(tab: Tab): void {
  for (const question of tab.asking.questions) closeQuestion(tab, question, { unanswered: true });
  tab.setAsking(NOTHING_ASKED);
}
