/*
 * Moves a profile from a managed default that is both retired and disabled to the catalog's
 * present default. The refresh comes first; the decision then reads the config and writes it
 * without a pause, inside `betweenModelChanges`. True means that a new default was written.
 */
import { getModelConfig } from '../../engine-files/index.ts';
import { readModelCatalog } from '../catalog/cache.ts';
import { localCatalogContext } from '../catalog/context.ts';
import { refreshLocalModelCatalog } from '../catalog/refresh.ts';
import { rowsAbout, single } from '../catalog/rows.ts';
import { hasValidManagedDefaultSelection } from '../route-proof.ts';
import { betweenModelChanges, catalogDefaultRoute, makeDefault } from './choice.ts';

/** Refreshes the catalog, and moves a managed default that it has retired for good to its present one. Never rejects. */
export async function refreshAndReconcileWithdrawnDefaultModel(profile: string): Promise<boolean> {
  try {
    // A cached catalog may be older than the user's choice.
    if ((await refreshLocalModelCatalog(profile)).status !== 'fresh') return false;
    // The `await` keeps a failure of the decision inside this `try`; a bare return would let it
    // reject.
    return await betweenModelChanges(profile, () => reconcileWithdrawnDefaultModel(profile));
  } catch (error) {
    console.warn('[model-default] managed default reconciliation skipped', (error as Error).message);
    return false;
  }
}

function reconcileWithdrawnDefaultModel(profile: string): boolean {
  const context = localCatalogContext(profile);
  const models = context && readModelCatalog(context);
  if (!context || !models || !hasValidManagedDefaultSelection(profile)) return false;
  const present = single(rowsAbout(getModelConfig(profile), models, context.managedBaseUrl));
  if (!present?.retired || !present.disabled) return false;
  // Disabled defaults go first, so one enabled default beside a disabled one is still a clear
  // choice. With none or several the old model stays; there is no shipped model to fall back on
  // here.
  const defaults = models.filter((row) => row.isDefault && !row.disabled);
  const route = catalogDefaultRoute(defaults, models, context);
  if (!route) return false;
  makeDefault(route, profile);
  console.warn('[model-default] proved retired managed default migrated');
  return true;
}
