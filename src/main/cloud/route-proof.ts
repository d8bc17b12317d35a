import {
  explicitManagedProviderSlot,
  MANAGED_CAPABILITY_SET,
  type ManagedSlot,
} from '../../shared/models/managed-route.ts';
import { type ModelRouteOverride, normalizeModelApiMode } from '../../shared/models/model-route.ts';
import type { SavedModel } from '../../shared/models/saved-model.ts';
import { effectiveModelRoute, readModels } from '../model-library/index.ts';
import { normalizeBaseUrl, rawRelayEnv, strictHttpsEndpoint } from './endpoints.ts';
import { fingerprint } from './owner-key.ts';

/** A session's route; a stored managed one also names the credential that it was proven with. */
export interface ManagedRouteOverride extends ModelRouteOverride {
  routeKind?: string;
  credentialSlot?: string;
  capabilitySetId?: string;
  capabilitySetVersion?: number;
}

/** Shows that a saved model is reached through the managed relay. */
export interface ManagedRouteProof {
  profile: string;
  provider: ManagedSlot;
  model: string;
  credentialSlot: ManagedSlot;
  endpoint: string;
  libraryRecordId: string;
}

/** The slot of a stored managed session route, if the route is complete and of the present capability set. */
export function trustedManagedSessionSlot(override?: ManagedRouteOverride): ManagedSlot | undefined {
  if (override?.routeKind !== 'managed' || override.baseUrl?.trim()) return undefined;
  const slot = explicitManagedProviderSlot(override.provider);
  const { id, version } = MANAGED_CAPABILITY_SET;
  const current = override.capabilitySetId === id && override.capabilitySetVersion === version;
  return current && override.credentialSlot === slot ? slot : undefined;
}

export function proveManagedModelLibraryRoute(
  row: SavedModel | undefined,
  profile: string | undefined,
  configuredEndpoint: string,
): ManagedRouteProof | null {
  const model = row?.model.trim();
  const slot = explicitManagedProviderSlot(row?.provider);
  const endpoint = strictHttpsEndpoint(configuredEndpoint);
  if (!row?.id || !model || !slot || !endpoint) return null;
  // The models that ship with the application leave their base URL empty.
  const shipped = slot === 'deepseek' && !row.baseUrl?.trim();
  if (strictHttpsEndpoint(shipped ? row.managedEndpoint : row.baseUrl) !== endpoint) return null;
  return {
    profile: profile?.trim() || 'default',
    provider: slot,
    model,
    credentialSlot: slot,
    endpoint,
    libraryRecordId: row.id,
  };
}

/** The one saved model that proves the route; null for none, and for several, since an ambiguous library proves nothing. */
export function managedRouteProof(
  profile: string | undefined,
  override: ManagedRouteOverride | undefined,
  relayEndpoint: string,
): ManagedRouteProof | null {
  const route = effectiveModelRoute(profile, override);
  const slot = explicitManagedProviderSlot(route.provider);
  if (!slot) return null;
  const proofs = readModels({ preserveDuplicates: true })
    .map((row) => proveManagedModelLibraryRoute(row, profile, relayEndpoint))
    .filter((proof) => proof?.credentialSlot === slot && proof.model === route.model.trim());
  return proofs.length === 1 ? (proofs[0] ?? null) : null;
}

/** Binds a default choice to this installation, the saved model, the endpoint and the API mode. */
export function managedDefaultSelectionProof(
  { profile, provider, model, credentialSlot, endpoint, libraryRecordId }: ManagedRouteProof,
  apiMode?: string,
  { id, version, slots }: { id: string; version: number; slots: readonly string[] } = MANAGED_CAPABILITY_SET,
): string {
  const choice = {
    profile,
    provider,
    model,
    credentialSlot,
    endpoint,
    libraryRecordId,
    apiMode: normalizeModelApiMode(apiMode),
    capabilitySet: { id, version, slots },
  };
  return fingerprint('quorvel-managed-default-selection-v1', JSON.stringify(choice));
}

/** Whether the managed default that the route claims to be was really chosen here, and still stands. */
export function hasValidManagedDefaultSelection(profile?: string, override?: ManagedRouteOverride): boolean {
  try {
    const route = effectiveModelRoute(profile, override);
    const relay = rawRelayEnv(profile)?.newApiBaseUrl;
    if (!route.managedDefaultProof || !relay || normalizeBaseUrl(route.baseUrl) !== normalizeBaseUrl(relay)) {
      return false;
    }
    const proof = managedRouteProof(profile, override, relay);
    return proof !== null && route.managedDefaultProof === managedDefaultSelectionProof(proof, route.apiMode);
  } catch {
    // What can't be read proves nothing.
    return false;
  }
}

/** A proof names its profile, so a clone needs one of its own. Nothing unless the source's holds. */
export function managedDefaultProofForClone(source: string, clone: string): string | undefined {
  const relay = rawRelayEnv(source)?.newApiBaseUrl;
  const proof = relay && hasValidManagedDefaultSelection(source) && managedRouteProof(source, undefined, relay);
  if (!proof) return undefined;
  return managedDefaultSelectionProof({ ...proof, profile: clone }, effectiveModelRoute(source).apiMode);
}
