import { MANAGED_CAPABILITY_SET, type ManagedSlot } from '../../shared/models/managed-route.ts';
import type { ManagedRuntimeIdentity } from './credential-identity.ts';
import { normalizeBaseUrl } from './endpoints.ts';
import { fingerprint } from './owner-key.ts';
import { RELAY_TOKEN_PLACEHOLDER } from './relay-token.ts';
import type { ManagedRouteProof } from './route-proof.ts';

/** Where an engine looks for the credentials of each managed slot. */
export const SLOT_VARIABLES: Record<ManagedSlot, { keys: string[]; baseUrl: string }> = {
  deepseek: { keys: ['DEEPSEEK_API_KEY'], baseUrl: 'DEEPSEEK_BASE_URL' },
  zai: { keys: ['GLM_API_KEY', 'ZAI_API_KEY', 'Z_AI_API_KEY'], baseUrl: 'GLM_BASE_URL' },
};
const SLOTS = Object.values(SLOT_VARIABLES);
const KEY_NAMES = SLOTS.flatMap(({ keys }) => keys);
const BASE_URL_NAMES = SLOTS.map(({ baseUrl }) => baseUrl);

const CAPABILITY_NAMES = [
  'QUORVEL_MANAGED_CAPABILITY_SET_ID',
  'QUORVEL_MANAGED_CAPABILITY_SET_VERSION',
  'QUORVEL_MANAGED_CAPABILITY_SLOTS',
  'QUORVEL_MANAGED_ENDPOINT',
];

interface BundleInput {
  profile?: string;
  endpoint: string;
  /** The placeholder where there is none. */
  givenRelayToken: string;
}

/** Gives the process the relay's token for both slots, and says what it was given. */
export function applyManagedCapabilityBundleAtEndpoint(
  env: NodeJS.ProcessEnv,
  { profile, endpoint, givenRelayToken }: BundleInput,
): ManagedRuntimeIdentity {
  const token = givenRelayToken.trim();
  if (!token) throw new Error('managed-runtime-account-handle-missing');
  const { id, version, slots } = MANAGED_CAPABILITY_SET;
  const bundle: Record<string, string> = {
    ...Object.fromEntries(KEY_NAMES.map((name) => [name, token])),
    ...Object.fromEntries(BASE_URL_NAMES.map((name) => [name, endpoint])),
    QUORVEL_MANAGED_CAPABILITY_SET_ID: id,
    QUORVEL_MANAGED_CAPABILITY_SET_VERSION: String(version),
    QUORVEL_MANAGED_CAPABILITY_SLOTS: slots.join(','),
    QUORVEL_MANAGED_ENDPOINT: endpoint,
  };
  Object.assign(env, bundle);
  const injected = Object.keys(bundle)
    .sort()
    .map((name) => `${name}=${bundle[name]}`)
    .join('\0');
  return {
    kind: 'quorvel-managed',
    profile: profile?.trim() || 'default',
    endpointDigest: fingerprint('quorvel-managed-endpoint', endpoint),
    accountFingerprint: fingerprint('quorvel-managed-account', token),
    injectedEnvFingerprint: fingerprint('quorvel-managed-environment', injected),
    capabilitySetId: id,
    capabilitySetVersion: version,
    slots: [...slots],
  };
}

export const applyManagedRuntimeCapabilityBundle = (
  env: NodeJS.ProcessEnv,
  { proof, ...input }: Omit<BundleInput, 'endpoint'> & { proof: ManagedRouteProof },
) => applyManagedCapabilityBundleAtEndpoint(env, { ...input, endpoint: proof.endpoint });

/** A managed default that can't be proven runs without any credential for its slot, the user's own included. */
export function clearInvalidManagedDefaultRoute(env: NodeJS.ProcessEnv, slot: ManagedSlot | undefined): void {
  const variables = slot ? [...SLOT_VARIABLES[slot].keys, SLOT_VARIABLES[slot].baseUrl] : [];
  for (const name of [...variables, ...CAPABILITY_NAMES]) delete env[name];
}

/** Takes out of a direct environment what a managed one left in it; the user's own credentials stay. */
export function clearManagedRuntimeResidue(env: NodeJS.ProcessEnv, relayToken: string, relayEndpoint: string): void {
  const managed = [relayToken, RELAY_TOKEN_PLACEHOLDER].filter(Boolean);
  for (const name of [...KEY_NAMES, ...BASE_URL_NAMES, 'CUSTOM_API_KEY']) {
    if (managed.includes(env[name]?.trim() ?? '')) delete env[name];
  }
  const relay = normalizeBaseUrl(relayEndpoint);
  for (const name of BASE_URL_NAMES) {
    if (relay && normalizeBaseUrl(env[name]) === relay) delete env[name];
  }
  for (const name of CAPABILITY_NAMES) delete env[name];
}

/** Where the engine finds the endpoint of a slot. */
export const slotBaseUrlVariable = (slot: ManagedSlot | undefined) => SLOT_VARIABLES[slot ?? 'deepseek'].baseUrl;
