/** What the agent asks of the user in the middle of a turn. */
export { Approval } from './approval.tsx';
export { ClarifyCard } from './clarify-card.tsx';
