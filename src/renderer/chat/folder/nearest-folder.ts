import { type DirectoryEntry, sortEntries } from '../../../shared/project-files.ts';
import { getLocale } from '../../i18n/index.ts';
import { isAbsolutePath, parentPath } from './paths.ts';

/** A folder of the engine's machine, and the folders in it. */
export interface FoundFolder {
  path: string;
  folders: DirectoryEntry[];
}

/** The folder; the one above it or the root when it can't be opened; null where no folder can be listed. */
export async function nearestFolder(path: string): Promise<FoundFolder | null> {
  for (const place of new Set([path, parentPath(path), '/'])) {
    const entries = await window.ostrelAPI.readDirectory(place).catch(() => null); // As a folder that isn't there.
    if (!entries) continue;
    const folders = entries.filter((entry) => entry.isDirectory);
    return { path: place, folders: sortEntries(folders, getLocale()) };
  }
  return null;
}

/** Why nothing can work in this folder, as a text's key. Where no folder can be listed, the user's word holds. */
export async function folderFault(path: string): Promise<string | undefined> {
  if (!isAbsolutePath(path)) return 'panels.pathNotAbsolute';
  const found = await nearestFolder(path);
  return found && found.path !== path ? 'panels.folderMissing' : undefined;
}
