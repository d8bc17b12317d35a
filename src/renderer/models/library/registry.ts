import type { RegistryModel, RegistryModelProvider } from '../../../shared/models/model-registry.ts';
import type { SavedModel } from '../../../shared/models/saved-model.ts';
import { ownKeyAddress, SUPPORTED_PROVIDER_IDS } from '../../providers/index.ts';

const isText = (value: unknown): value is string => typeof value === 'string';

/** The providers with the models that match; a match on a provider keeps all of its. Anybody may write the list. */
export function matchingProviders(
  providers: readonly RegistryModelProvider[],
  search: string,
): RegistryModelProvider[] {
  const wanted = search.trim().toLowerCase();
  const has = (...texts: unknown[]) => texts.some((text) => isText(text) && text.toLowerCase().includes(wanted));
  return providers
    .filter((provider) => isText(provider?.id) && Array.isArray(provider.models))
    .map((provider) => ({
      ...provider,
      models: provider.models.filter((it) => isText(it?.name) && has(it.name, it.label, provider.name, provider.id)),
    }))
    .filter(({ models }) => models.length > 0);
}

/** A provider that the engine doesn't know by name is reached by its address. */
function routeOf({ id, apiBase }: RegistryModelProvider) {
  if (SUPPORTED_PROVIDER_IDS.has(id)) return { provider: id, baseUrl: '' };
  return { provider: 'custom', baseUrl: apiBase?.trim() ?? '' };
}

export function isSaved(from: RegistryModelProvider, { name }: RegistryModel, rows: readonly SavedModel[]): boolean {
  const { provider } = routeOf(from);
  return rows.some((row) => row.model === name && [provider, `custom:${provider}`].includes(row.provider));
}

/** Saves the model, and answers the name that it got. */
export async function addFromRegistry(from: RegistryModelProvider, entry: RegistryModel, profile: string) {
  const api = window.ostrelAPI;
  const [name, model] = [entry.label || entry.name, entry.name];
  const plain = routeOf(from);
  const address = ownKeyAddress(plain.provider, await api.getEnv(profile));
  const bound = address && (await api.bindPersonalProvider({ ...plain, baseUrl: address, model }, profile));
  const { provider, baseUrl } = bound && address ? { provider: bound, baseUrl: address } : plain;
  await api.addModel(name, provider, model, baseUrl, undefined, undefined, profile);
  return name;
}
