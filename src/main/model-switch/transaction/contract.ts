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
  /** The last change of the profile wasn't carried to its end: the same route again is work all the same. */
  unfinished?: boolean;
  foregroundDeadlineMs: number;
}

/** A change whose route is written. */
export interface ConvergenceTransition {
  target: ModelConfig;
  spawnIdentityChanged: boolean;
  runtimeTransitionLease: RuntimeTransitionLease;
}

/** What a change does to its profile. */
export interface ModelRuntimeTransactionDeps {
  canWriteConfig?(): boolean;
  writeConfig(): void | Promise<void>;
  readConfig(): ModelConfig | Promise<ModelConfig>;
  converge(transition: ConvergenceTransition, onStage: (stage: ModelChangeStage) => void): Promise<DashboardRouteProof>;
  isOwnedProviderAlias?: OwnedAliasTest;
}
