import type { ListedModel } from '../../shared/models/saved-model.ts';
import { addressInProfile } from '../engine-files/index.ts';
import { contextAccountLinks, readContextAccountConfig } from './context-windows/links.ts';
import { dedupeSavedModels, libraryIdentity, readStoredModels } from './library.ts';
import { ensureLibrary } from './seeding.ts';

/** The rows as the pickers of a profile offer them. The first listing makes the library. */
export function listModels(profile?: string): ListedModel[] {
  ensureLibrary();
  const rows = readStoredModels();
  const isLinked = rows.some((row) => row.contextWindowAccounts?.length);
  const linked = isLinked ? contextAccountLinks(rows, readContextAccountConfig(profile), profile) : [];
  const saved = new Set(rows.map(libraryIdentity));
  return dedupeSavedModels(
    rows.flatMap(({ contextWindowAccounts: _, ...stored }, index) => {
      const row = { ...stored, baseUrl: addressInProfile(stored, profile) };
      // The profile's own server has this model already, perhaps with another word on images.
      if (row.baseUrl !== stored.baseUrl && saved.has(libraryIdentity(row))) return [];
      const linkedContextAccount = linked[index]?.linkedContextAccount;
      return linkedContextAccount ? { ...row, linkedContextAccount } : row;
    }),
  );
}
