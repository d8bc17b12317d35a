import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { SavedModel } from '../../shared/models/saved-model.ts';
import { changeModels, libraryExists, readStoredModels } from './library.ts';
import { ensureLibrary, seedDefaults } from './seeding.ts';
import { matchesShippedModelRoute, shippedRows } from './shipped.ts';

/** One model of the managed catalogue. */
export type CatalogEntry = Pick<
  SavedModel,
  | 'name'
  | 'provider'
  | 'model'
  | 'baseUrl'
  | 'supportsVision'
  | 'badge'
  | 'description'
  | 'promotionText'
  | 'managedEndpoint'
>;

/** Puts the models that ship with the application back into the library, and points them at the relay. */
export function ensureManagedModel(relayEndpoint = ''): void {
  const shipped = shippedRows(relayEndpoint);
  if (shipped.length === 0) return;
  if (!libraryExists()) {
    if (relayEndpoint.trim()) seedDefaults(undefined, relayEndpoint);
    return;
  }
  changeIfDifferent((rows) => {
    for (const own of shipped) {
      const found = rows.find((row) => matchesShippedModelRoute(row, own));
      if (!found) rows.splice(own === shipped[0] ? 0 : rows.length, 0, own);
      else {
        found.supportsVision ??= own.supportsVision;
        if (own.managedEndpoint) found.managedEndpoint = own.managedEndpoint;
      }
    }
    return rows;
  });
}

/** Gives each model of the catalogue its row. None is ever removed or renamed. */
export function ensureCatalogModels(entries: readonly CatalogEntry[]): void {
  ensureLibrary();
  changeIfDifferent((rows) => {
    for (const entry of entries) {
      const { name, provider, model, baseUrl } = entry;
      const index = rows.findIndex((row) => matchesShippedModelRoute(row, entry));
      const row = rows[index] ?? { id: randomUUID(), name, provider, model, baseUrl, createdAt: Date.now() };
      rows[index < 0 ? rows.length : index] = following(row, entry);
    }
    return rows;
  });
}

function following(row: SavedModel, entry: CatalogEntry): SavedModel {
  const next = { ...row };
  if (typeof entry.supportsVision === 'boolean') next.supportsVision = entry.supportsVision;
  if (entry.managedEndpoint?.trim()) next.managedEndpoint = entry.managedEndpoint.trim();
  for (const name of ['badge', 'description', 'promotionText'] as const) {
    const text = entry[name]?.trim();
    if (text) next[name] = text;
    else delete next[name];
  }
  return next;
}

/** These run unasked: a file that needs no change isn't even laid out anew. */
function changeIfDifferent(change: (rows: SavedModel[]) => SavedModel[]): void {
  if (!isDeepStrictEqual(change(readStoredModels()), readStoredModels())) changeModels(change);
}
