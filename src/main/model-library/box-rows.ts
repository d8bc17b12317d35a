import { leadsToBoxModel } from '../../shared/boxes/model-route.ts';
import type { CheckedRoute, ModelRoute } from '../../shared/models/model-route.ts';
import type { ListedModel } from '../../shared/models/saved-model.ts';
import { isRecord, listOf } from '../../shared/record.ts';
import { profileOwnership } from '../box-manifest/index.ts';
import { readConfigDocument } from '../engine-files/index.ts';
import { enginePaths, profileHome, profileKey } from '../profile-paths/index.ts';

/** What the library needs to know of the last synchronisation with a box. */
interface PublishedModels {
  contextId?: string | null;
  profile?: string;
  snapshot?: {
    box: { serialNumber: string; siteName?: string | null };
    models: readonly {
      providerKey?: string;
      groupKey?: string | null;
      modelName: string;
      baseUrl?: string;
      displayName?: string;
    }[];
  } | null;
}

/**
 * The models that a box on the network wrote into the profile, as rows that are never stored.
 * Throws "manifest-invalid" or "managed-model-config-unavailable" when its records don't agree.
 */
export function listBoxModels(profile?: string, status?: PublishedModels): ListedModel[] {
  const { activeBoxSerial, models } = profileOwnership(enginePaths.OSTREL_HOME, profileHome(profile));
  if (!Array.isArray(models)) throw new Error('manifest-invalid');
  const owned = models.filter((owner) => activeBoxSerial && owner?.boxSerialNumber === activeBoxSerial);
  const name = profileKey(profile);
  return owned.map(({ key, boxSerialNumber: serialNumber, groupKey }) => {
    const row = ownedRoute(key, profile);
    const snapshot = status?.contextId && status.profile === name ? status.snapshot : undefined;
    const published = (snapshot?.box.serialNumber === serialNumber ? snapshot.models : []).find(
      (it) =>
        it.groupKey === groupKey &&
        leadsToBoxModel({ provider: it.providerKey ?? '', model: it.modelName, baseUrl: it.baseUrl ?? '' }, row),
    );
    const siteName = published && snapshot?.box.siteName;
    const displayName = published?.displayName;
    return {
      ...row,
      id: `intranet:${JSON.stringify([name, serialNumber, key])}`,
      name: row.model,
      boxSource: { serialNumber, groupKey, ...(siteName && { siteName }), ...(displayName && { displayName }) },
      boxReadOnly: true,
      createdAt: 0,
    };
  });
}

/** The same, but a box whose records can't be read only loses its own rows. */
export function readableBoxModels(profile?: string, status?: PublishedModels): ListedModel[] {
  try {
    return listBoxModels(profile, status);
  } catch (error) {
    console.warn("[models] the box's models are left out:", (error as Error).message);
    return [];
  }
}

export function isBoxModelRoute(route: ModelRoute, profile?: string): boolean {
  return readableBoxModels(profile).some((row) => leadsToBoxModel(route, row));
}

/** Whether a box brought this route and offers it no more. Whoever answers at its address now may be a stranger. */
export function isFormerBoxRoute(route: ModelRoute, profile?: string): boolean {
  const name = route.provider.replace(/^custom:/, '');
  if (!/^quorvel-box(-|$)/.test(name)) return false;
  const row = listBoxModels(profile).find(({ provider }) => provider === name);
  if (row) return route.baseUrl !== '' && !leadsToBoxModel(route, row);
  // Under that name the user may have a provider of their own.
  const { custom_providers: listed, providers } = readConfigDocument(profile);
  const isListed = [listed, providers]
    .flat()
    .some((entry) => isRecord(entry) && (entry.name === name || name in entry));
  return !isListed;
}

/** Whether `runtimeProvider` is the engine's own way of naming this model of a box. */
export function isOwnedBoxProviderAlias(route: ModelRoute, runtimeProvider: string, profile?: string): boolean {
  const isAlias =
    !route.provider.startsWith('custom:') && ['custom', `custom:${route.provider}`].includes(runtimeProvider);
  return isAlias && isBoxModelRoute(route, profile);
}

function ownedRoute(key: string, profile?: string): CheckedRoute & { supportsVision?: boolean } {
  const listed = readConfigDocument(profile).custom_providers;
  const [entry, ...others] = listOf(listed)
    .filter(isRecord)
    .filter(({ name }) => name === key);
  const { model, base_url: baseUrl, supports_vision: supportsVision } = entry ?? {};
  if (typeof key !== 'string' || others.length > 0 || typeof model !== 'string' || typeof baseUrl !== 'string') {
    throw new Error('managed-model-config-unavailable');
  }
  return { provider: key, model, baseUrl, ...(typeof supportsVision === 'boolean' && { supportsVision }) };
}
