import type { ManagedSlot } from './managed-route.ts';
import type { CheckedRoute, ModelRoute } from './model-route.ts';

export const SESSION_ROUTE_KINDS = ['managed', 'byok', 'custom', 'local'] as const;
export const SESSION_ROUTE_PROVENANCE = [
  'agent-live',
  'desktop-override',
  'agent-durable',
  'library-unique',
  'lineage',
] as const;

export type SessionRouteKind = (typeof SESSION_ROUTE_KINDS)[number];
export type SessionRouteProvenance = (typeof SESSION_ROUTE_PROVENANCE)[number];

/** The model route that the engine proved for a conversation, as it is kept with it. */
export interface SessionRouteRecord extends ModelRoute {
  schemaVersion: 2;
  sessionId: string;
  /** Empty for a managed route. */
  baseUrl: string;
  /** Whether the route names an API mode; one may be named and empty. */
  apiModePresent: boolean;
  apiMode: string;
  routeKind: SessionRouteKind;
  /** These three are null but for a managed route. */
  credentialSlot: ManagedSlot | null;
  capabilitySetId: string | null;
  capabilitySetVersion: number | null;
  provenance: SessionRouteProvenance;
  migrationVersion: 1;
}

/** The model that the user picked for one conversation. */
export interface SessionModelOverride extends CheckedRoute {
  /** As the saved models have it now; never stored with the conversation. */
  supportsVision?: boolean;
}

type DiagnosticEndpoint =
  | { present: false }
  | { present: true; value: string }
  | { present: true; invalid: true; length: number }
  | {
      present: true;
      origin: string;
      path: string;
      hasUserInfo: boolean;
      hasQuery: boolean;
      hasFragment: boolean;
      surroundingWhitespace: boolean;
    };

/** Paths that every vendor documents, and that so can hold no secret. */
const PUBLIC_PATHS = /^\/(?:(?:(?:api\/paas|quorvel\/newapi)\/)?v\d+\/?|anthropic\/?)?$/i;

/** An endpoint as it may stand in a log: what could be a credential is left out. */
export function diagnosticEndpoint(url: string | null | undefined): DiagnosticEndpoint {
  if (url === undefined || url === null) return { present: false };
  if (url.trim() === '') return { present: true, value: url };
  if (!URL.canParse(url)) return { present: true, invalid: true, length: url.length };
  const { origin, pathname, username, password, search, hash } = new URL(url);
  return {
    present: true,
    origin,
    path: PUBLIC_PATHS.test(pathname) ? pathname : '<redacted-path>',
    hasUserInfo: Boolean(username || password),
    hasQuery: search !== '',
    hasFragment: hash !== '',
    surroundingWhitespace: url !== url.trim(),
  };
}

interface DiagnosticSessionRoute {
  provider: string | undefined;
  model: string | undefined;
  baseUrl: DiagnosticEndpoint;
  apiMode: { present: boolean; value: string | undefined };
}

/** A route as it may stand in a log. */
export function diagnosticSessionRoute(
  provider?: string,
  model?: string,
  baseUrl?: string,
  apiMode?: string,
  apiModePresent = apiMode !== undefined,
): DiagnosticSessionRoute {
  return {
    provider,
    model,
    baseUrl: diagnosticEndpoint(baseUrl),
    apiMode: { present: apiModePresent, value: apiMode },
  };
}
