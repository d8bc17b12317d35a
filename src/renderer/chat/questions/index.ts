/**
 * What the agent asks of the user in the middle of a turn.
 *
 * - An approval has no id, so one card asks for all that wait, and sends its answer once for each.
 * - Leave counts only for what was in sight, also when it is typed. Words from before a question are no answer to it.
 * - A password or key goes to the engine alone: never into a row, a queue or a log.
 * - A tab that was closed refuses at once.
 */
export { Approval } from './approval.tsx';
export { ClarifyCard } from './clarify-card.tsx';
export { SecretCard } from './secret-card.tsx';
export { createSight, type Sight } from './sight.ts';
