import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { enginePaths } from '../profile-paths/index.ts';
import { accountsBaseFor, dataRootsActive, getRootState, isMissing, sameDir } from '../roots/index.ts';

/** Every data root of this installation but the active one. Throws when their folder can't be listed. */
export function otherKnownRoots(): string[] {
  const legacyRoot = getRootState()?.legacyRoot;
  if (!legacyRoot || !dataRootsActive()) return [];
  return [legacyRoot, ...foldersIn(accountsBaseFor(legacyRoot))].filter(
    (root) => !sameDir(root, enginePaths.OSTREL_HOME),
  );
}

/** Without links and hidden ones; none where `parent` is missing. */
export function foldersIn(parent: string): string[] {
  try {
    return readdirSync(parent, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
      .map(({ name }) => join(parent, name));
  } catch (error) {
    if (isMissing(error)) return [];
    throw error;
  }
}
