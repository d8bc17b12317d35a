import type { RegistryModel, RegistryModelProvider } from '../../../shared/models/model-registry.ts';
import { namedAddress } from '../../../shared/models/providers.ts';
import type { SavedModel } from '../../../shared/models/saved-model.ts';
import { ifText } from '../../../shared/record.ts';
import { SUPPORTED_PROVIDER_IDS, withOwnKey } from '../../providers/index.ts';

/** The providers with the models that match; a match on a provider keeps all of its. Anybody may write the list. */
export function matchingProviders(
  providers: readonly RegistryModelProvider[],
  search: string,
): RegistryModelProvider[] {
  const wanted = search.trim().toLowerCase();
  const has = (...texts: (string | undefined)[]) => texts.some((text) => text?.toLowerCase().includes(wanted));
  return providers
    .filter((provider) => ifText(provider?.id) && Array.isArray(provider.models))
    .map(({ id, name, apiBase, models }) => ({
      id,
      name: ifText(name) || id,
      apiBase: ifText(apiBase),
      models: models
        .filter((it) => ifText(it?.name))
        .map((it) => ({ name: it.name, label: ifText(it.label), description: ifText(it.description) }))
        .filter((it) => has(it.name, it.label, ifText(name), id)),
    }))
    .filter(({ models }) => models.length > 0);
}

/** The list up to that many models. */
export function firstModels(providers: readonly RegistryModelProvider[], most: number): RegistryModelProvider[] {
  let left = most;
  return providers.flatMap((provider) => {
    const models = provider.models.slice(0, left);
    left -= models.length;
    return models.length > 0 ? { ...provider, models } : [];
  });
}

/** A provider that the engine doesn't know by name is reached by its address. */
function routeOf({ id, apiBase }: RegistryModelProvider) {
  if (SUPPORTED_PROVIDER_IDS.has(id)) return { provider: id, baseUrl: namedAddress(id) ?? '' };
  return { provider: 'custom', baseUrl: apiBase?.trim() ?? '' };
}

export function isSaved(from: RegistryModelProvider, { name }: RegistryModel, rows: readonly SavedModel[]): boolean {
  const { provider } = routeOf(from);
  return rows.some((row) => row.model === name && [provider, `custom:${provider}`].includes(row.provider));
}

/** Saves the model, and answers the name that it got. */
export async function addFromRegistry(from: RegistryModelProvider, entry: RegistryModel, profile: string) {
  const name = entry.label || entry.name;
  const { provider, model, baseUrl } = await withOwnKey({ ...routeOf(from), model: entry.name }, profile);
  await window.ostrelAPI.addModel(name, provider, model, baseUrl, undefined, undefined, profile);
  return name;
}
