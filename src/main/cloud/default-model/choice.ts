import { DEEPSEEK_MODEL } from '../../../shared/models/managed-default.ts';
import { type NewModelConfig, setModelConfig } from '../../engine-files/index.ts';
import { isProfileRuntimeTransitioning, whenProfileRuntimeSettled } from '../../engine-state/index.ts';
import { ensureManagedModel, readModels } from '../../model-library/index.ts';
import { readModelCatalog } from '../catalog/cache.ts';
import { type CatalogContext, localCatalogContext } from '../catalog/context.ts';
import type { CatalogModel } from '../catalog/document.ts';
import { type NamedModel, rowsAbout, single } from '../catalog/rows.ts';
import { announceModelsChange } from '../models-change.ts';
import { managedDefaultSelectionProof, managedRouteProof } from '../route-proof.ts';

/** The route of the one row among `defaults`, if the catalog leaves no doubt about it and the library proves it. */
export function catalogDefaultRoute(
  defaults: readonly CatalogModel[],
  models: readonly CatalogModel[],
  context: CatalogContext,
): NewModelConfig | undefined {
  const row = single(defaults);
  if (!row || row.disabled || row.supportsVision === undefined) return undefined;
  return single(rowsAbout(row, models, context.managedBaseUrl)) === row ? provenRoute(row, context) : undefined;
}

/** For a profile that has no catalog of its own yet: the default of the one that others have read. */
export function knownDefaultRoute(profile: string): NewModelConfig | undefined {
  const read = (name?: string) => {
    const context = localCatalogContext(name);
    return context && readModelCatalog(context);
  };
  const context = localCatalogContext(profile);
  const models = read() ?? read('default');
  if (!context || !models) return undefined;
  const defaults = models.filter((row) => row.isDefault);
  return catalogDefaultRoute(defaults, models, context);
}

/** The route of the model that ships with the application. */
export function shippedDefaultRoute(context: CatalogContext): NewModelConfig | undefined {
  ensureManagedModel(context.managedBaseUrl);
  return provenRoute({ provider: 'deepseek', model: DEEPSEEK_MODEL }, context);
}

function provenRoute({ provider, model }: NamedModel, { profile, managedBaseUrl }: CatalogContext) {
  const proof = managedRouteProof(profile, { provider, model, baseUrl: '' }, managedBaseUrl);
  const row = readModels({ preserveDuplicates: true }).find(({ id }) => id === proof?.libraryRecordId);
  // A row that names an API mode is the user's own.
  if (!proof || row?.supportsVision === undefined || row.apiMode !== undefined) return undefined;
  const { supportsVision } = row;
  const managedDefaultProof = managedDefaultSelectionProof(proof);
  return { provider, model, baseUrl: proof.endpoint, supportsVision, managedDefaultProof };
}

/** Runs `decide` while nobody changes the profile's model. It must not wait: that is what keeps the others out. */
export async function betweenModelChanges<Result>(profile: string, decide: () => Result): Promise<Result> {
  while (isProfileRuntimeTransitioning(profile)) await whenProfileRuntimeSettled(profile);
  return decide();
}

export function makeDefault(route: NewModelConfig, profile: string): void {
  setModelConfig({ ...route, contextLength: null, apiMode: null }, profile);
  announceModelsChange({ defaultProfile: profile });
}
