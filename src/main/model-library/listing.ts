import type { ListedModel } from '../../shared/models/saved-model.ts';
import { contextAccountLinks, readContextAccountConfig } from './context-windows/links.ts';
import { dedupeSavedModels, readStoredModels } from './library.ts';
import { ensureLibrary } from './seeding.ts';

/** The rows as the pickers of a profile offer them. The first listing makes the library. */
export function listModels(profile?: string): ListedModel[] {
  ensureLibrary();
  const rows = readStoredModels();
  const isLinked = rows.some((row) => row.contextWindowAccounts?.length);
  const linked = isLinked ? contextAccountLinks(rows, readContextAccountConfig(profile), profile) : [];
  return dedupeSavedModels(
    rows.map(({ contextWindowAccounts: _, ...row }, index) => {
      const linkedContextAccount = linked[index]?.linkedContextAccount;
      return linkedContextAccount ? { ...row, linkedContextAccount } : row;
    }),
  );
}
