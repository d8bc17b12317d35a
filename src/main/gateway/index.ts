export { readApiGatewayActivity } from './api-activity.ts';
export { ensureApiServerConfig } from './api-server-setup.ts';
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
export { requireInstalledOrgGatewayCapability } from './org-capability.ts';
export { allocateFreePort, getExistingProfilePort, getProfilePort } from './ports.ts';
