/** Tasks that the agent hands to helpers: which rows belong to them, and how they are shown. */
export { ActiveDelegationStrip } from './active-strip.tsx';
export { abandonBatches, unfinishedBatches } from './batches.ts';
export { delegationPanels, reachesBack } from './panels.ts';
export { SubagentProgress } from './subagent-progress.tsx';
