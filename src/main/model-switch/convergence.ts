import type { ModelChangeStage } from '../../shared/models/model-change.ts';
import type { ModelConfig } from '../../shared/models/model-route.ts';
import type { DashboardRouteProof } from './proof/result.ts';
import type { ConvergenceTransition } from './transaction/contract.ts';

/** Where the rules for credentials meet the processes that hold them. */
export interface RelayConvergenceDeps {
  /** Profiles whose gateway a change has stopped, and that hasn't come back yet. */
  gatewaysAwaitingRestart: Set<string>;
  managedRelayActive(profile: string): boolean;
  hasSession(): boolean;
  setManagedLoginRequired(required: boolean): void;
  /** Gets the relay's token. False when a process with an older one resisted. */
  provisionAfterChange(profile: string): Promise<boolean>;
  /** Stops a gateway that doesn't come back. Never rejects. */
  restartGatewayOrStop(profile: string): Promise<boolean>;
  verifyDashboardRoute(profile: string, target: ModelConfig): Promise<DashboardRouteProof>;
}

/** Brings back what a change has stopped, and has the engine prove the route. */
export async function syncManagedRelayAfterModelChange(
  deps: RelayConvergenceDeps,
  profile: string,
  transition: ConvergenceTransition,
  onStage: (stage: ModelChangeStage) => void,
): Promise<DashboardRouteProof> {
  const { target, spawnIdentityChanged, gatewayRestartRequired, runtimeTransitionLease } = transition;
  // Nothing starts while the lease is held.
  runtimeTransitionLease.release();
  const relayActive = deps.managedRelayActive(profile);
  deps.setManagedLoginRequired(relayActive && !deps.hasSession());
  const isAwaited = deps.gatewaysAwaitingRestart.has(profile);

  if (relayActive && (spawnIdentityChanged || isAwaited)) {
    onStage('managed-provision');
    if (!(await deps.provisionAfterChange(profile))) throw new Error('managed-credential-workers-not-clean');
  }
  if (gatewayRestartRequired || isAwaited) {
    onStage('gateway-restart');
    if (!(await deps.restartGatewayOrStop(profile))) throw new Error('model-environment-gateway-not-converged');
    deps.gatewaysAwaitingRestart.delete(profile);
  }
  onStage('dashboard-ready');
  return deps.verifyDashboardRoute(profile, target);
}
