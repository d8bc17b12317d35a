import type { ModelRoute } from './model-route.ts';

/** A conversation's route, of which the page asks whether the running engine has its credentials. */
export interface OwnershipRoute extends ModelRoute {
  routeKind?: string;
  credentialSlot: string | null;
}

export interface RouteOwnershipEvidence {
  match: boolean;
  /** Who pays, on a managed route of an organisation. */
  orgId?: string;
  capabilitySetId: string | null;
  capabilitySetVersion: number | null;
  code: 'runtime-identity-match' | 'runtime-identity-mismatch' | 'runtime-identity-unavailable';
}
