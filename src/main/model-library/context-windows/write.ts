import { existsSync, readdirSync } from 'node:fs';
import type { ModelRoute } from '../../../shared/models/model-route.ts';
import type { SavedModel } from '../../../shared/models/saved-model.ts';
import {
  providerContextRouteKey,
  reconcileLibraryDefaultWindow,
  reconcileProviderContextWindows,
} from '../../engine-files/index.ts';
import { enginePaths, isValidNamedProfileName, profileKey, profilePaths } from '../../profile-paths/index.ts';
import { changeSharedFile, digest, publishIfUnchanged } from '../../shared-files/index.ts';
import { changeModels, readStoredModels } from '../library.ts';
import { contextAccountLinks, readContextAccountConfig, resolveLibraryContextEntry } from './links.ts';

/** What `config.yaml` and the library were when the user was offered a link. */
export interface Revision {
  config: string;
  library: string;
}

export const libraryStamp = (rows: readonly SavedModel[]) => digest(JSON.stringify(rows));

interface Edit {
  /** The row as it becomes, and as it was; a new one has no past, a removed one no future. */
  next?: SavedModel;
  previous?: SavedModel;
  /** The only profile that gets a window it didn't have. */
  profile: string;
  /** For a link: only this profile is touched, and only while nothing has changed. */
  binding?: Revision;
}

interface PlannedFile {
  file: string;
  before: string;
  after: string;
}

/** Changes the library and the windows that every profile has from it: all of the files, or none. */
export function writeModelsWithContextWindow(change: (rows: SavedModel[]) => SavedModel[], edit: Edit): void {
  const stored = readStoredModels();
  if (edit.binding && libraryStamp(stored) !== edit.binding.library) throw new Error('model-context-account-changed');
  const rows = change(stored);
  const profiles = edit.binding ? [edit.profile] : new Set([profileKey(edit.profile), 'default', ...namedProfiles()]);
  const planned = [...profiles].flatMap((profile) => plan(profile, rows, edit) ?? []);

  const written: PlannedFile[] = [];
  try {
    for (const it of planned) {
      if (!publishIfUnchanged(it.file, Buffer.from(it.before), it.after))
        throw new Error('model-context-config-changed');
      written.push(it);
    }
    changeModels(change);
  } catch (cause) {
    const undone = written.reverse().map(undo);
    throw undone.every(Boolean) ? cause : new Error('model-context-rollback-incomplete', { cause });
  }
}

/** Gives the profile the window of a route that a chat is about to take. */
export function prepareLibraryModelContextWindow(route: ModelRoute, profile: string): void {
  if (!route.baseUrl || readContextAccountConfig(profile) === undefined) return;
  const affected = new Set([providerContextRouteKey(route)]);
  changeSharedFile(profilePaths(profile).configFile, (text) => {
    if (text === undefined) return undefined;
    const rows = contextAccountLinks(readStoredModels(), text, profile);
    const entry = resolveLibraryContextEntry(route, rows);
    const edited = reconcileProviderContextWindows(
      text,
      profile,
      affected,
      rows,
      entry?.contextLength ? entry.id : undefined,
    );
    return reconcileLibraryDefaultWindow(edited, profile, affected, rows);
  });
}

function plan(profile: string, stored: SavedModel[], edit: Edit): PlannedFile | undefined {
  const { next, previous, binding } = edit;
  const before = readContextAccountConfig(profile);
  if (before === undefined) {
    if (binding) throw new Error('model-context-account-changed');
    return undefined;
  }
  if (binding && digest(before) !== binding.config) throw new Error('model-context-config-changed');

  const affected = new Set([previous, next].flatMap((row) => (row ? providerContextRouteKey(row) : [])));
  const rows = contextAccountLinks(stored, before, profile);
  const selected = profileKey(profile) === profileKey(edit.profile) && next?.contextLength ? next.id : undefined;
  const isResized = previous !== undefined && previous.contextLength !== next?.contextLength;
  const edited = reconcileProviderContextWindows(before, profile, affected, rows, selected);
  const after = reconcileLibraryDefaultWindow(edited, profile, affected, rows, isResized ? selected : undefined);
  return after === before ? undefined : { file: profilePaths(profile).configFile, before, after };
}

/** Only a file that still holds what was written here is put back. */
function undo({ file, before, after }: PlannedFile): boolean {
  try {
    return publishIfUnchanged(file, Buffer.from(after), before);
  } catch {
    return false; // The caller hears that the rollback is incomplete.
  }
}

function namedProfiles(): string[] {
  const { PROFILES_DIR } = enginePaths;
  return existsSync(PROFILES_DIR) ? readdirSync(PROFILES_DIR).filter(isValidNamedProfileName) : [];
}
