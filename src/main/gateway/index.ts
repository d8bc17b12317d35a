import { createRuntimeTransitions } from './transition.ts';

export const {
  beginProfileRuntimeTransition,
  isProfileRuntimeTransitioning,
  ownsProfileRuntimeTransition,
  runtimeTransitionLeaseMatchesProfile,
  assertProfileRuntimeStartAllowed,
} = createRuntimeTransitions();

export { readApiGatewayActivity, readDashboardActivity, readDesktopServeActivity } from './activity/index.ts';
export { ensureApiServerConfig } from './api-server-setup.ts';
export { isRemoteMode, isRemoteOnlyMode } from './connection-mode.ts';
export {
  buildGatewayEnv,
  buildGatewayEnvSnapshot,
  type EnvironmentSnapshot,
  gatewayIdentityEnvironment,
} from './environment.ts';
export { createGatewayHandlers } from './handlers.ts';
export {
  type IdentityChangePlan,
  isRuntimeCredentialIdentity,
  planAgainstLiveIdentity,
  planGatewaySpawnIdentityChange,
} from './identity-change.ts';
export {
  createInstallDesktopInventoryBudget,
  type DesktopInventoryResult,
  type InventoryBudget,
  type InventoryCause,
  nativeDesktopInstances,
} from './inventory/index.ts';
export { requireInstalledOrgGatewayCapability } from './org-capability.ts';
export { allocateFreePort, getExistingProfilePort, getProfilePort } from './ports.ts';
export { findProcess } from './process-table.ts';
export { endProcessTrees } from './processes/end-tree.ts';
export {
  type GatewayOwnershipProbe,
  gatewayOwnershipProbe,
  inspectAccountBrowserProcess,
} from './processes/ownership-probe.ts';
export { MODEL_ENVIRONMENT_TRANSITIONING, type RuntimeTransitionLease } from './transition.ts';
