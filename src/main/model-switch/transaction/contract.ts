import type { ModelChangeStage } from '../../../shared/models/model-change.ts';
import type { ModelConfig } from '../../../shared/models/model-route.ts';
import type { RuntimeTransitionLease } from '../../engine-state/index.ts';
import type { DashboardRouteProof } from '../proof/result.ts';
import type { OwnedAliasTest } from './evidence.ts';

export interface ModelRuntimeTransactionInput {
  profile: string;
  before: ModelConfig;
  target: ModelConfig;
  /** A gateway would get other credentials. */
  spawnIdentityChanged: boolean;
  /** So would the chats' server; absent when nobody can tell, which counts as yes. */
  dashboardIdentityChanged?: boolean;
  /** The last change of the profile wasn't carried to its end: the same route again is work all the same. */
  unfinished?: boolean;
  foregroundDeadlineMs: number;
}

/** A change whose processes are stopped and whose route is written. */
export interface ConvergenceTransition {
  target: ModelConfig;
  spawnIdentityChanged: boolean;
  gatewayRestartRequired: boolean;
  runtimeTransitionLease: RuntimeTransitionLease;
}

/** What a change does to its profile. */
export interface ModelRuntimeTransactionDeps {
  canWriteConfig?(): boolean;
  writeConfig(): void | Promise<void>;
  readConfig(): ModelConfig | Promise<ModelConfig>;
  claimGatewayOwnership(): Promise<{ controllable: boolean; code: string }>;
  /** The private server is stopped with the gateway, but is no reason to start one. */
  whatRuns(): Promise<'gateway' | 'private-server' | 'nothing'>;
  stopDashboardAndKillWorkers(): Promise<{ clean: boolean }>;
  stopGateway(): Promise<boolean>;
  converge(transition: ConvergenceTransition, onStage: (stage: ModelChangeStage) => void): Promise<DashboardRouteProof>;
  isOwnedProviderAlias?: OwnedAliasTest;
}
