import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { SavedModel } from '../../shared/models/saved-model.ts';
import { changeModels, libraryExists, readStoredModels } from './library.ts';
import { ensureLibrary, seedDefaults } from './seeding.ts';
import { matchesShippedModelRoute, routeIdentity, shippedRows } from './shipped.ts';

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
    // The first row of each route counts; one that names an API mode is the user's own.
    const places = new Map<string, number>();
    const note = (row: SavedModel, index: number) => {
      const identity = routeIdentity(row);
      if (row.apiMode === undefined && !places.has(identity)) places.set(identity, index);
    };
    rows.forEach(note);
    for (const entry of entries) {
      const { name, provider, model, baseUrl } = entry;
      const index = places.get(routeIdentity(entry)) ?? rows.length;
      const row = rows[index] ?? { id: randomUUID(), name, provider, model, baseUrl, createdAt: Date.now() };
      rows[index] = following(row, entry);
      note(row, index);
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
