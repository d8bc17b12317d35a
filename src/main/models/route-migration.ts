import { parseEndpoint } from '../../shared/models/endpoint.ts';
import { MANAGED_CAPABILITY_SET } from '../../shared/models/managed-route.ts';
import { normalizedModelRouteIdentity, normalizeLibraryApiModeField } from '../../shared/models/model-route.ts';
import { isLocalBaseUrl } from '../../shared/models/provider-keys.ts';
import { canonicalProviderBaseUrl } from '../../shared/models/providers.ts';
import type { SavedModel } from '../../shared/models/saved-model.ts';
import type { SessionRouteRecord } from '../../shared/models/session-route.ts';
import { proveManagedModelLibraryRoute } from '../cloud/index.ts';
import { addressInProfile } from '../engine-files/index.ts';
import { listModels } from '../model-library/index.ts';
import { validateModelRouteBaseUrl } from './base-url.ts';
import { configuredRelay } from './managed-endpoint.ts';
import { getNearestLineageSessionRouteRecord, getSessionRouteRecord } from './session-record.ts';

/** What may be known of an old conversation's route, the surest first. */
interface MigrationSources {
  desktopComplete?: SessionRouteRecord | null;
  agentDurable?: SessionRouteRecord | null;
  /** Counts only when it is the only one. */
  libraryMatches: readonly SessionRouteRecord[];
  lineage?: SessionRouteRecord | null;
}

type Migration = { status: 'pinned'; record: SessionRouteRecord } | { status: 'model-selection-required' };

function migrateSessionRoute(sources: MigrationSources): Migration {
  const { desktopComplete, agentDurable, libraryMatches, lineage } = sources;
  const only = libraryMatches.length === 1 ? libraryMatches[0] : undefined;
  const record = desktopComplete ?? agentDurable ?? only ?? lineage;
  return record ? { status: 'pinned', record } : { status: 'model-selection-required' };
}

/**
 * The route of an old conversation that knows only its model's name, found out from what this machine has kept.
 * Null when the user has to choose. Stores nothing: that is done once the engine has taken the route.
 */
export function resolveLocalSessionRouteMigration(
  sessionId: string,
  model: string,
  profile: string,
): SessionRouteRecord | null {
  const [id, wanted] = [sessionId.trim(), model.trim()];
  if (!id || !wanted) return null;
  const relay = configuredRelay(profile);
  const found = listModels(profile)
    .filter((row) => row.model.trim() === wanted)
    .flatMap((row) => migrationRecordFromLibrary(id, row, relay) ?? []);
  const isAsked = (record: SessionRouteRecord | null) => (record?.model === wanted ? record : undefined);
  const migration = migrateSessionRoute({
    desktopComplete: isAsked(getSessionRouteRecord(id, profile)),
    libraryMatches: [...new Map(found.map((record) => [identityOf(record), record])).values()],
    lineage: isAsked(getNearestLineageSessionRouteRecord(id, profile)),
  });
  if (migration.status !== 'pinned') return null;
  return { ...migration.record, baseUrl: addressInProfile(migration.record, profile) };
}

/** The route that a saved model stands for; null when its address can't be trusted with the provider's key. */
function migrationRecordFromLibrary(
  sessionId: string,
  row: SavedModel,
  managedEndpoint: string,
): SessionRouteRecord | null {
  const [provider, model, baseUrl] = [row.provider.trim(), row.model.trim(), row.baseUrl.trim()];
  if (!provider || !model || !safeLibraryRouteBaseUrl(baseUrl)) return null;
  let apiMode: ReturnType<typeof normalizeLibraryApiModeField>;
  try {
    apiMode = normalizeLibraryApiModeField(row.apiMode);
  } catch {
    return null; // A mode that this version doesn't know.
  }
  const record = {
    schemaVersion: 2,
    sessionId,
    model,
    apiModePresent: apiMode.present,
    apiMode: apiMode.value ?? '',
    provenance: 'library-unique',
    migrationVersion: 1,
  } as const;

  const proof = proveManagedModelLibraryRoute(row, undefined, managedEndpoint);
  if (proof) {
    const { id, version } = MANAGED_CAPABILITY_SET;
    const owner = { credentialSlot: proof.credentialSlot, capabilitySetId: id, capabilitySetVersion: version };
    return { ...record, provider: proof.provider, baseUrl: '', routeKind: 'managed', ...owner };
  }
  const id = provider.toLowerCase();
  const isCustom = id === 'custom' || id.startsWith('custom:') || (!canonicalProviderBaseUrl(id) && baseUrl !== '');
  if (!isCustom && validateModelRouteBaseUrl(provider, baseUrl) !== null) return null;
  const routeKind = isLocalBaseUrl(baseUrl) ? 'local' : isCustom ? 'custom' : 'byok';
  const noOwner = { credentialSlot: null, capabilitySetId: null, capabilitySetVersion: null };
  return { ...record, provider, baseUrl, routeKind, ...noOwner };
}

/** Whether an address may carry a key at all: encrypted, or inside the private network, and with nobody's name in it. */
function safeLibraryRouteBaseUrl(text: string): boolean {
  if (!text) return true;
  const url = parseEndpoint(text);
  if (!url || url.username || url.password) return false;
  return url.protocol === 'https:' || (url.protocol === 'http:' && isLocalBaseUrl(text));
}

function identityOf(record: SessionRouteRecord): string {
  const { provider, model, baseUrl } = normalizedModelRouteIdentity(record);
  return JSON.stringify([provider, model, baseUrl, record.apiModePresent && record.apiMode, record.routeKind]);
}
