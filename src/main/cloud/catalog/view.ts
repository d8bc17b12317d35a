/*
 * Marks a profile's saved rows with what the catalog says of them, and returns the rows as they
 * are when there is no catalog. A row's route proof comes first and leads to the catalog row that
 * serves it; the proof, the user's own key and the serving row then decide the marks. All rows are
 * judged before one is marked, because an unproved row needs its served namesakes wherever they
 * stand in the list.
 */
import type { ListedModel } from '../../../shared/models/saved-model.ts';
import { hasOAuthCredentials, readEnv } from '../../engine-files/index.ts';
import { listModels } from '../../model-library/index.ts';
import { SLOT_VARIABLES } from '../capability-bundle.ts';
import { type ManagedRouteProof, proveManagedModelLibraryRoute } from '../route-proof.ts';
import { readModelCatalog } from './cache.ts';
import { localCatalogContext } from './context.ts';
import type { CatalogModel } from './document.ts';
import { servingRows } from './rows.ts';

/** A profile's saved models as the catalog sees them now. The library itself keeps its names and its rows. */
export function listLocalCatalogModels(profile: string): ListedModel[] {
  const rows = listModels(profile);
  const context = localCatalogContext(profile);
  const models = context && readModelCatalog(context);
  if (!context || !models) return rows;

  const servingRow = servingRows(models, context.managedBaseUrl);
  const judged = rows.map((row) => {
    const proof = proveManagedModelLibraryRoute(row, profile, context.managedBaseUrl);
    return { row, proof, serving: proof ? servingRow(proof) : undefined };
  });
  const current = Map.groupBy(
    judged.filter(({ serving }) => serving).map(({ row }) => row),
    nameAndProvider,
  );
  // Lives for one call. The first proved row of a provider decides for its later ones, and a
  // `false` is remembered too, since `??` passes over nothing but null and undefined.
  const hasOwnKey = new Map<string, boolean>();
  function mayUseOwnKey(row: ListedModel, proof: ManagedRouteProof): boolean {
    const known = hasOwnKey.get(row.provider) ?? mayUsePersonalCredential(row, proof);
    hasOwnKey.set(row.provider, known);
    return known;
  }
  return judged.map(({ row, proof, serving }) => {
    if (!proof) return withSuggestions(row, current.get(nameAndProvider(row)));
    // With an own key the row keeps its saved name and texts, and is not marked unavailable when
    // the catalog has dropped it.
    if (mayUseOwnKey(row, proof)) return serving ? { ...row, managedCatalogCurrent: true } : row;
    return serving ? asServed(row, serving) : { ...row, catalogAvailable: false };
  });
}

function asServed(row: ListedModel, serving: CatalogModel): ListedModel {
  // Fields that the catalog row lacks are spread as undefined and so wipe the saved ones: a row
  // saved with a badge loses it when `serving` has none.
  const { name, supportsVision = false, badge, description, promotionText, health, healthMessage } = serving;
  const told = { name, supportsVision, badge, description, promotionText, health, healthMessage };
  return { ...row, ...told, catalogAvailable: true, managedCatalogCurrent: true };
}

const nameAndProvider = ({ name, provider }: ListedModel) => JSON.stringify([name, provider]);

/** An old row that has the name of a managed model is most likely its predecessor. */
function withSuggestions(row: ListedModel, namesakes: readonly ListedModel[] = []): ListedModel {
  // A saved GLM with `glm-4` gets the id of a served GLM with `glm-5`. A namesake with the same
  // model is no successor, and a row with an address of its own gets no suggestion.
  const ids = namesakes.filter(({ model }) => model !== row.model).map(({ id }) => id);
  if (row.baseUrl?.trim() || ids.length === 0) return row;
  return { ...row, managedSourceUnverified: true, suggestedManagedRecordIds: ids };
}

/** With a key of their own the user reaches the model whatever the relay offers. */
function mayUsePersonalCredential(row: ListedModel, { profile, credentialSlot }: ManagedRouteProof): boolean {
  try {
    const env = readEnv(profile);
    const hasKey = SLOT_VARIABLES[credentialSlot].keys.some((name) => env[name]?.trim());
    return hasKey || hasOAuthCredentials(row.provider, profile);
  } catch {
    return true; // better shown than hidden on a guess
  }
}
