/*
 * Checks, stores and reads back the route that the engine proved for a conversation. Writing and
 * reading both go through isValidSessionRouteRecord, which also asks about the profile's managed
 * address, so a row that was valid when written can read as null later. A conversation can borrow
 * a record too: the lineage search climbs from parent to parent with the same reader and stores
 * nothing of what it finds.
 */
import { explicitManagedProviderSlot, MANAGED_CAPABILITY_SET } from '../../shared/models/managed-route.ts';
import { normalizeOptionalModelApiMode } from '../../shared/models/model-route.ts';
import {
  SESSION_ROUTE_KINDS,
  SESSION_ROUTE_PROVENANCE,
  type SessionRouteKind,
  type SessionRouteProvenance,
  type SessionRouteRecord,
} from '../../shared/models/session-route.ts';
import { getDbConnection, keepInStore } from '../history/index.ts';
import { isManagedEndpoint } from './managed-endpoint.ts';
import { readRoute, type StoredRoute, writeRoute } from './session-route-table.ts';

/** How far a conversation's ancestors are searched. */
const LINEAGE_STEPS = 64;

/** Whether somebody really named a provider and a model. */
export function hasConfirmedRouteIdentity(provider: string, model: string): boolean {
  // Trimmed and lower-cased first, so ' Unknown ' is no name, just like ''; one such name of the
  // two is enough to fail.
  return [provider, model].every((name) => !['', 'unknown'].includes(name.trim().toLowerCase()));
}

/**
 * The checks that hold for each kind of route come first. Then managed routes part from the
 * others, since each side must leave empty what the other fills.
 */
export function isValidSessionRouteRecord(value: unknown, profile: string): value is SessionRouteRecord {
  if (typeof value !== 'object' || value === null) return false;
  const record = value as Partial<Record<keyof SessionRouteRecord, unknown>>;
  const { provider, model, baseUrl, apiModePresent, apiMode, credentialSlot: slot } = record;
  const isText = (text: unknown): text is string => typeof text === 'string';
  if (record.schemaVersion !== 2 || record.migrationVersion !== 1) return false;
  if (!isText(record.sessionId) || !record.sessionId.trim()) return false;
  if (!isText(provider) || !isText(model) || !isText(baseUrl) || !isText(apiMode)) return false;
  // An absent mode must be '', while a present one may be '' too: only the flag tells the two
  // apart.
  if (typeof apiModePresent !== 'boolean' || (!apiModePresent && apiMode !== '')) return false;
  if (!SESSION_ROUTE_KINDS.includes(record.routeKind as SessionRouteKind)) return false;
  if (!SESSION_ROUTE_PROVENANCE.includes(record.provenance as SessionRouteProvenance)) return false;
  if (!hasConfirmedRouteIdentity(provider, model)) return false;

  const capabilitySet = [record.capabilitySetId, record.capabilitySetVersion];
  if (record.routeKind !== 'managed') {
    return !isManagedEndpoint(baseUrl, profile) && [slot, ...capabilitySet].every((field) => field === null);
  }
  // A change of this id or version makes the managed rows stored before it invalid.
  const { id, version } = MANAGED_CAPABILITY_SET;
  const isCurrent = capabilitySet[0] === id && capabilitySet[1] === version;
  // The slot must be text before it is compared, or a provider that has no slot could match an
  // empty field.
  return baseUrl === '' && isCurrent && isText(slot) && explicitManagedProviderSlot(provider) === slot;
}

/**
 * Keeps the route that the engine proved for a conversation. False when this machine has no store for the profile;
 * rejects with "invalid-session-route-record" or the API mode's error.
 */
export async function setSessionRouteRecord(record: SessionRouteRecord, profile: string): Promise<boolean> {
  if (!isValidSessionRouteRecord(record, profile)) throw new Error('invalid-session-route-record');
  const apiMode = record.apiModePresent ? normalizeOptionalModelApiMode(record.apiMode) : undefined;
  const route: StoredRoute = {
    session_id: record.sessionId,
    provider: record.provider.trim(),
    model: record.model.trim(),
    base_url: record.baseUrl.trim(),
    api_mode: apiMode ?? null,
    api_mode_present: record.apiModePresent ? 1 : 0,
    schema_version: 2,
    route_kind: record.routeKind,
    credential_slot: record.credentialSlot,
    capability_set_id: record.capabilitySetId,
    capability_set_version: record.capabilitySetVersion,
    provenance: record.provenance,
    migration_version: 1,
  };
  return keepInStore(profile, (store) => writeRoute(store, route));
}

/** The proven route of a conversation; null when there is none, or one that doesn't hold any more. */
export function getSessionRouteRecord(sessionId: string, profile: string): SessionRouteRecord | null {
  const store = sessionId ? getDbConnection(true, profile) : null;
  const row = store && readRoute(store, sessionId);
  // A route picked by hand has schema 1, and an old table gives undefined; both end here, as does
  // a missing row.
  if (row?.schema_version !== 2) return null;
  const isManaged = row.route_kind === 'managed';
  const apiModePresent = row.api_mode_present === 1;
  // A null mode becomes '' and a managed route's stored address is dropped, because the validator
  // wants text for the one and '' for the other.
  const record = {
    schemaVersion: 2,
    sessionId,
    provider: row.provider,
    model: row.model,
    baseUrl: isManaged ? '' : row.base_url,
    apiModePresent,
    apiMode: (apiModePresent && row.api_mode) || '',
    routeKind: row.route_kind,
    credentialSlot: row.credential_slot,
    capabilitySetId: row.capability_set_id,
    capabilitySetVersion: row.capability_set_version,
    provenance: row.provenance,
    migrationVersion: row.migration_version,
  };
  return isValidSessionRouteRecord(record, profile) ? record : null;
}

/** The proven route of the nearest conversation that this one grew out of, as this one's own. */
export function getNearestLineageSessionRouteRecord(sessionId: string, profile: string): SessionRouteRecord | null {
  const store = sessionId ? getDbConnection(true, profile) : null;
  if (!store) return null;
  // Holds the start too, so its size is one more than the number of parents searched: it grows
  // from 1, and at 65 the loop ends after 64 parents.
  const visited = new Set([sessionId]);
  try {
    const parentOf = store.prepare('SELECT parent_session_id AS parent FROM sessions WHERE id = ?');
    for (let current = sessionId; visited.size <= LINEAGE_STEPS; ) {
      const parent = String(parentOf.get(current)?.parent ?? '').trim();
      if (!parent || visited.has(parent)) return null;
      // An ancestor with only a picked route, or a proven one that no longer holds, is passed over
      // and the climb goes on.
      const record = getSessionRouteRecord(parent, profile);
      if (record) return { ...record, sessionId, provenance: 'lineage' };
      visited.add(parent);
      current = parent;
    }
  } catch (error) {
    // An engine that keeps no parents.
    console.warn('[session-route] the ancestors can not be read', error);
  }
  return null;
}
