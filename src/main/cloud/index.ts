/**
 * The maker's managed relay: when a route uses it, its token, its catalog, and what engine processes are given of it.
 *
 * - A route on the relay has the token or the placeholder, never a key of the user's.
 * - One that was taken off the relay goes back once the reason has gone.
 * - One queue fetches the token (`provisioning/`). Only a 401 or 403 with the service's own code takes it away.
 * - A chat tells when the relay refuses it. For messengers and jobs `engine-renewal` looks each minute.
 * - The catalog counts whole or not at all, adds to the library and never removes from it.
 * - It chooses the first model, and moves a default that it has retired. Both give way to what the user chooses.
 */
export { type AccountCall, type AccountCallResult, billingCall, orgCall, orgFailureOf } from './account-call.ts';
export { SLOT_VARIABLES } from './capability-bundle.ts';
export { migrateLocalCatalogSessionScope } from './catalog/cache.ts';
export { catalogReadiness } from './catalog/readiness.ts';
export { refreshLocalModelCatalog } from './catalog/refresh.ts';
export { listLocalCatalogModels } from './catalog/view.ts';
export {
  type ManagedRuntimeIdentity,
  type RuntimeCredentialIdentity,
  runtimeCredentialIdentityEquals,
} from './credential-identity.ts';
export { catalogDefaultSettlement, chooseFirstModel, type FirstModelOutcome } from './default-model/first.ts';
export { completeFirstInstallConfig, reserveFirstInstallConfig } from './default-model/reservation.ts';
export { hasFirstModelState } from './default-model/state.ts';
export { refreshAndReconcileWithdrawnDefaultModel } from './default-model/withdrawn.ts';
export { rawRelayEnv, seedRelayEndpoints, strictHttpsEndpoint } from './endpoints.ts';
export { revealManagedDashscopeKey } from './environment-prelude.ts';
export {
  injectDashboardRuntimeSnapshot,
  injectManagedRuntimeSnapshot,
  type RuntimeSnapshot,
} from './environment-snapshot.ts';
export {
  changedSettings,
  type GivenSettings,
  readGivenSettings,
  type SettingsPart,
  settingsNow,
  settingsToGive,
} from './given-settings.ts';
export { relayHandlers } from './handlers.ts';
export { managedLoginRequired, onManagedLoginRequiredChange, setManagedLoginRequired } from './login-required.ts';
export { onModelCatalogChanged } from './models-change.ts';
export {
  captureOrgRuntimeLease,
  currentOrgRuntimeContext,
  ORG_RUNTIME_POLICY_CAPABILITY,
  ORG_RUNTIME_POLICY_UNAVAILABLE,
  requireOrgRuntimeCapability,
} from './org-policy.ts';
export {
  holdProvisioningUntil,
  onLoginRefused,
  provisionForStart,
  provisionOnStartup,
  replaceRelayToken,
} from './provisioning/pass.ts';
export { alignRouteIfPossible, leaveRelayIfDue, realignRoute } from './provisioning/route.ts';
export {
  forgetGivenRelayToken,
  forgetRelayToken,
  gatewayNeedsRelayRestart,
  getRelayToken,
  givenRelayTokenIsStale,
  givenRelayTokenOf,
  isRelayBack,
  recordGivenRelayToken,
} from './relay.ts';
export { RELAY_TOKEN_PLACEHOLDER } from './relay-token.ts';
export { isRelayTokenTaken } from './relay-token-check.ts';
export { deleteSavedRelayToken } from './relay-token-file.ts';
export { mayUseManagedCloudChat } from './relay-use.ts';
export { managedRelayEnv, modelRouteUsesManagedRelay } from './route-decision.ts';
export {
  hasValidManagedDefaultSelection,
  type ManagedRouteOverride,
  managedDefaultProofForClone,
  managedDefaultSelectionProof,
  managedRouteProof,
  proveManagedModelLibraryRoute,
} from './route-proof.ts';
