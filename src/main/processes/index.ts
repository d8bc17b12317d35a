/** Finding, proving and ending processes. Knows nothing of what they are for. */
export { descendantsOf } from './descendants.ts';
export { endProcessTrees } from './end-tree.ts';
export { canListen } from './free-port.ts';
export { HIDDEN_SUBPROCESS_OPTIONS } from './hidden-console.ts';
export { interpreterNames } from './interpreter-names.ts';
export { createInstallDesktopInventoryBudget, type InventoryBudget } from './inventory/index.ts';
export { collectDescendants } from './kill-tree.ts';
export { differsByClockChange } from './linux-process.ts';
export { type Fetch, field, loopbackOrigin, readCounts, readSmallJson } from './local-answer.ts';
export { isMarkedAlive } from './mark.ts';
export {
  type GatewayOwnershipProbe,
  type GatewayProcessPair,
  gatewayOwnershipProbe,
  inspectAccountBrowserProcess,
  type ProcessMark,
} from './ownership-probe.ts';
export { pace } from './pace.ts';
export { pidIsAlive } from './pid-is-alive.ts';
export { runProbe } from './run-probe.ts';
export { AnswerRefusedError, createWorkQuestion } from './work-question.ts';
