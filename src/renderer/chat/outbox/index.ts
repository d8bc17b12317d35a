export { noteEngine, takeOverMessages } from './handing-over.ts';
export { byTab, findLost, type LostMessages } from './lost-messages.ts';
export { createOutbox, type Outbox, type Sending } from './outbox.ts';
export { learnWhetherTaken } from './steered.ts';
export { lastQuestion } from './stored.ts';
