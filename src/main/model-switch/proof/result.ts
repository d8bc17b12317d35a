import type { ModelRoute } from '../../../shared/models/model-route.ts';

type ProofStage = 'transport' | 'session-create' | 'session-info';

/** What the engine said when it was asked to open a conversation on a route. The caller compares. */
export interface DashboardRouteProof {
  dashboardReady: boolean;
  /** The route that it reported. */
  modelOptions: ModelRoute | null;
  /** The route that it was asked for. */
  runtimeRoute?: ModelRoute;
  failure?: { stage: ProofStage; code: string };
  /** For a managed route: whether the process that answered still runs, on the right credentials. Never throws. */
  runtimeIdentityStillCurrent?(): boolean;
}

export function dashboardRouteProofFailure(stage: ProofStage, code: string): DashboardRouteProof {
  return { dashboardReady: false, modelOptions: null, failure: { stage, code } };
}
