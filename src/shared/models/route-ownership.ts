/** A conversation's route, of which the page asks whether the running engine has its credentials. */
export interface OwnershipRoute {
  provider?: string;
  model?: string;
  /** Blank or absent for a managed route. */
  baseUrl?: string;
  routeKind?: string;
  credentialSlot: string | null;
  /** Absent when the conversation names none. */
  apiMode?: string;
}

export interface RouteOwnershipEvidence {
  match: boolean;
  /** Who pays, on a managed route of an organisation. */
  orgId?: string;
  capabilitySetId: string | null;
  capabilitySetVersion: number | null;
  code: 'runtime-identity-match' | 'runtime-identity-mismatch' | 'runtime-identity-unavailable';
}
