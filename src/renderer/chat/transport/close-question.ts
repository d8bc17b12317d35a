import { type QuestionEnd, resolveClarifyRequest } from './reducer/clarify.ts';
import type { Tab } from './tab.ts';

/** Closes the question's card, and lets the tab work on if nothing else is asked. */
export function closeQuestion(tab: Tab, requestId: string, end?: QuestionEnd): void {
  tab.options.transcript.update((rows) => resolveClarifyRequest(rows, requestId, end));
  if (tab.asking.question === requestId) tab.setAsking({ question: null });
}

/** The agent waits for no answer any more. */
export function withdrawQuestions(tab: Tab): void {
  if (tab.asking.question !== null) closeQuestion(tab, tab.asking.question, { unanswered: true });
  tab.setAsking({ approval: null, secrets: [] });
}
