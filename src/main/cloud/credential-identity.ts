import { effectiveModelRoute } from '../model-library/index.ts';
import { normalizeBaseUrl } from './endpoints.ts';
import { relayProfileKey } from './given-relay-tokens.ts';
import type { ManagedRouteOverride } from './route-proof.ts';

/** Holds fingerprints only, and may be stored. The order of the fields is part of equality. */
export interface ManagedRuntimeIdentity {
  kind: 'quorvel-managed';
  profile: string;
  endpointDigest: string;
  accountFingerprint: string;
  injectedEnvFingerprint: string;
  capabilitySetId: string;
  capabilitySetVersion: number;
  slots: string[];
}

/** Holds the user's keys: it stays in memory, and never reaches a file or a log. */
interface DirectRuntimeIdentity {
  kind: 'direct';
  profile: string;
  provider: string;
  endpoint: string;
  apiMode: string;
  credentialEntries: [name: string, value: string][];
}

/** What an engine process was given; another identity means that it has to be started anew. */
export type RuntimeCredentialIdentity = ManagedRuntimeIdentity | DirectRuntimeIdentity;

export function runtimeCredentialIdentityEquals(
  one: RuntimeCredentialIdentity | null | undefined,
  other: RuntimeCredentialIdentity | null | undefined,
): boolean {
  return !!one && !!other && JSON.stringify(one) === JSON.stringify(other);
}

export function directRuntimeIdentity(
  env: NodeJS.ProcessEnv,
  profile?: string,
  override?: ManagedRouteOverride,
): DirectRuntimeIdentity {
  const route = readableRoute(profile, override);
  return {
    kind: 'direct',
    profile: relayProfileKey(profile),
    provider: (route.provider ?? '').trim().toLowerCase(),
    endpoint: normalizeBaseUrl(route.baseUrl),
    apiMode: (route.apiMode ?? '').trim(),
    credentialEntries: credentialEntries(env),
  };
}

function readableRoute(profile?: string, override?: ManagedRouteOverride): ManagedRouteOverride {
  try {
    return effectiveModelRoute(profile, override);
  } catch {
    // An API mode that nobody knows: the engine will refuse it; the process is still told apart by its keys.
    return override ?? {};
  }
}

const CREDENTIAL = /_(?:API_KEY|TOKEN|BASE_URL|ENDPOINT)$/;

function credentialEntries(env: NodeJS.ProcessEnv): [string, string][] {
  return (
    Object.entries(env)
      .filter((entry): entry is [string, string] => entry[1] !== undefined && CREDENTIAL.test(entry[0]))
      // Made afresh for every child; it opens the local socket and no model.
      .filter(([name]) => name !== 'OSTREL_DASHBOARD_SESSION_TOKEN')
      .sort(([a], [b]) => (a < b ? -1 : 1))
  );
}
