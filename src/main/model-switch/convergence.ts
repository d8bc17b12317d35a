import type { ModelChangeStage } from '../../shared/models/model-change.ts';
import type { ModelConfig } from '../../shared/models/model-route.ts';
import type { DashboardRouteProof } from './proof/result.ts';
import type { ConvergenceTransition } from './transaction/contract.ts';

/** Where the rules for credentials meet the processes that hold them. */
export interface RelayConvergenceDeps {
  managedRelayActive(profile: string): boolean;
  hasSession(): boolean;
  setManagedLoginRequired(required: boolean): void;
  /** Gets the relay's token. */
  provisionAfterChange(profile: string): Promise<void>;
  renewGatewayWhenIdle(profile: string): unknown;
  verifyDashboardRoute(profile: string, target: ModelConfig): Promise<DashboardRouteProof>;
}

/** Has the gateway follow a change once it is idle, and the engine prove the route at once. */
export async function syncManagedRelayAfterModelChange(
  deps: RelayConvergenceDeps,
  profile: string,
  { target, spawnIdentityChanged, runtimeTransitionLease }: ConvergenceTransition,
  onStage: (stage: ModelChangeStage) => void,
): Promise<DashboardRouteProof> {
  // Nothing starts while the lease is held.
  runtimeTransitionLease.release();
  const relayActive = deps.managedRelayActive(profile);
  deps.setManagedLoginRequired(relayActive && !deps.hasSession());
  if (relayActive && spawnIdentityChanged) {
    onStage('managed-provision');
    await deps.provisionAfterChange(profile);
  }
  if (spawnIdentityChanged) void deps.renewGatewayWhenIdle(profile);
  onStage('dashboard-ready');
  return deps.verifyDashboardRoute(profile, target);
}
