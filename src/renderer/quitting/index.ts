/** The question before Quorvel ends by the user's hand. Each place that would lose something names it there. */
export { type Ending, keepsWords, type Loss, mayQuit, nameInQuitQuestion, watchBackground } from './losses.ts';
export { QuitQuestion } from './question.tsx';
