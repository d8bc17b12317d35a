/**
 * What was sent, kept outside the page from Enter until the engine has stored it. No prompt is sent again by itself, but
 * for one that was refused as busy.
 *
 * - The store has a message if it stands behind the last question that its page had read, whatever clocks say.
 * - Of the same words, each question answers for one message, and those that were taken before have theirs.
 * - It comes back into the field only once a store that was really read lacks it, and the engine rests.
 * - Some engines store a question only when they have answered it, and what is said into a turn with its next step.
 */
export { noteEngine, takeOverMessages } from './handing-over.ts';
export { byTab, findLost, type LostMessages } from './lost-messages.ts';
export { createOutbox, type Outbox, type Sending } from './outbox.ts';
export { learnWhetherTaken } from './steered.ts';
export { lastQuestion } from './stored.ts';
