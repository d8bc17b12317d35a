import { lstatSync, statSync } from 'node:fs';
import { textWhenFree } from '../../../platform/files/index.ts';
import { type ModelRoute, modelRouteIdentityMatches } from '../../../shared/models/model-route.ts';
import { providerNameKey } from '../../../shared/models/provider-keys.ts';
import type { ListedModel, SavedModel } from '../../../shared/models/saved-model.ts';
import { inspectContextAccounts, libraryContextEndpoint } from '../../engine-files/index.ts';
import { enginePaths, normalizeProfileName, profileKey, profilePaths } from '../../profile-paths/index.ts';
import { readStoredModels } from '../library.ts';

/** The profile's `config.yaml`; nothing when it has none, or when the profile's folder is only a link. */
export function readContextAccountConfig(profile?: string): string | undefined {
  const { home, configFile } = profilePaths(profile);
  const isFolder = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isDirectory();
  if (normalizeProfileName(profile) && !(isFolder(enginePaths.PROFILES_DIR) && isFolder(home))) return undefined;
  return statSync(configFile, { throwIfNoEntry: false })?.isFile() ? textWhenFree(configFile) : undefined;
}

export function sameNamedAccount(one: string, other: string): boolean {
  return one !== 'custom' && other !== 'custom' && providerNameKey(one) === providerNameKey(other);
}

/**
 * The rows as this profile's accounts see them, in the same order: a linked row speaks for its account. One whose link
 * doesn't hold any more loses its window, which would otherwise land in somebody else's account.
 */
export function contextAccountLinks(
  rows: readonly SavedModel[],
  text: string | undefined,
  profile?: string,
): ListedModel[] {
  const resolved = rows.map((row) => followLink(row, text, profile));
  return resolved.map((row, index) => {
    const isRival = (other: ListedModel) =>
      other !== row &&
      other.model === row.model &&
      libraryContextEndpoint(other) === libraryContextEndpoint(row) &&
      sameNamedAccount(other.provider, row.provider);
    return row.linkedContextAccount && resolved.some(isRival) ? withoutWindow(rows[index] ?? row) : row;
  });
}

/** The stored rows, duplicates included, with the profile's links followed. */
export function readContextWindowModels(profile?: string): ListedModel[] {
  const rows = readStoredModels();
  const isLinked = rows.some((row) => row.contextWindowAccounts?.length);
  return isLinked ? contextAccountLinks(rows, readContextAccountConfig(profile), profile) : rows;
}

/** The one row that stands for the route; nothing when several do. */
export function resolveLibraryContextEntry(route: ModelRoute, rows: readonly SavedModel[] = readStoredModels()) {
  const baseUrl = libraryContextEndpoint(route);
  const found = rows.filter(
    (row) =>
      libraryContextEndpoint(row) === baseUrl && modelRouteIdentityMatches({ ...row, baseUrl }, { ...route, baseUrl }),
  );
  return found.length === 1 ? found[0] : undefined;
}

function followLink(row: SavedModel, text: string | undefined, profile?: string): ListedModel {
  const [link, ...others] = (row.contextWindowAccounts ?? []).filter((it) => it.profile === profileKey(profile));
  if (!link) return row;
  const isLinkable = row.provider === 'custom' && !row.managedEndpoint && row.contextLength && others.length === 0;
  if (text === undefined || !isLinkable) return withoutWindow(row);
  try {
    const { choices } = inspectContextAccounts(text, profile, { ...row, apiMode: row.apiMode || link.apiMode });
    const choice = choices.find(({ provider, apiMode }) => provider === link.provider && apiMode === link.apiMode);
    if (choice) return { ...row, provider: choice.provider, apiMode: choice.apiMode, linkedContextAccount: choice };
  } catch {
    // A configuration that can't be read confirms no link.
  }
  return withoutWindow(row);
}

function withoutWindow({ contextLength: _, ...row }: SavedModel): SavedModel {
  return row as SavedModel;
}
