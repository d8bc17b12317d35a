/** What the agent asks of the user in the middle of a turn. */
export { Approval } from './approval.tsx';
export { ClarifyCard } from './clarify-card.tsx';
export { SecretCard } from './secret-card.tsx';
export { createSight, type Sight } from './sight.ts';
