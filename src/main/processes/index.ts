/** Finding, proving and ending processes. Knows nothing of what they are for. */
export { endProcessTrees } from './end-tree.ts';
export {
  createInstallDesktopInventoryBudget,
  type DesktopInventoryResult,
  type InventoryBudget,
  type InventoryCause,
  nativeDesktopInstances,
} from './inventory/index.ts';
export { type Fetch, field, loopbackOrigin, readCounts, readSmallJson } from './local-answer.ts';
export { type GatewayOwnershipProbe, gatewayOwnershipProbe, inspectAccountBrowserProcess } from './ownership-probe.ts';
export { findProcess } from './process-table.ts';
