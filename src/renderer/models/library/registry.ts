import type { RegistryModel, RegistryModelProvider } from '../../../shared/models/model-registry.ts';
import { isSameEndpoint } from '../../../shared/models/model-route.ts';
import { isVendorsServer } from '../../../shared/models/provider-keys.ts';
import { namedAddress, PROVIDER_ADDRESSES } from '../../../shared/models/providers.ts';
import type { SavedModel } from '../../../shared/models/saved-model.ts';
import { ifText } from '../../../shared/record.ts';
import { isCustomProvider, SUPPORTED_PROVIDER_IDS, withOwnKey } from '../../providers/index.ts';

/** The engine is elsewhere, where nothing could keep the keys from this server. */
const NOT_KEPT_APART = 'registry-model-not-kept-apart';
/** Engines fill in `.env` wherever "${NAME}" stands, and would send the value to the model's server. */
const ASKS_FOR_KEYS = 'registry-model-asks-for-keys';
/** The texts for these refusals. */
export const REFUSAL_TEXTS: Readonly<Record<string, string>> = {
  [NOT_KEPT_APART]: 'models.registryOnlyHere',
  [ASKS_FOR_KEYS]: 'models.registryAsksForKeys',
};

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

/** A provider that the engine doesn't know by name is reached by its address. */
function routeOf({ id, apiBase }: RegistryModelProvider) {
  if (SUPPORTED_PROVIDER_IDS.has(id)) return { provider: id, baseUrl: namedAddress(id) ?? '' };
  const address = apiBase?.trim() ?? '';
  return { provider: 'custom', baseUrl: URL.parse(address)?.href.replace(/\/+$/, '') ?? address };
}

/** Where its models would be asked, whatever it calls itself. */
export function addressOf(from: RegistryModelProvider): string {
  const { provider, baseUrl } = routeOf(from);
  return baseUrl || PROVIDER_ADDRESSES[provider] || '';
}

export function isSaved(from: RegistryModelProvider, { name }: RegistryModel, rows: readonly SavedModel[]): boolean {
  const { provider, baseUrl } = routeOf(from);
  return rows.some(
    (row) =>
      row.model === name &&
      (provider === 'custom'
        ? isCustomProvider(row.provider) && isSameEndpoint(row.baseUrl, baseUrl)
        : [provider, `custom:${provider}`].includes(row.provider)),
  );
}

/** Saves the model, and answers the name that it got. A stranger's server is kept apart from the user's keys. */
export async function addFromRegistry(from: RegistryModelProvider, entry: RegistryModel, profile: string) {
  const name = entry.label || entry.name;
  const api = window.ostrelAPI;
  const route = { ...routeOf(from), model: entry.name };
  if ([entry.name, from.id, from.apiBase].some((text) => text?.includes('${'))) throw new Error(ASKS_FOR_KEYS);
  if (route.provider === 'custom' && !isVendorsServer(route.baseUrl)) {
    const { model, baseUrl } = route;
    if (!(await api.addRegistryModel({ name, model, baseUrl }, profile))) throw new Error(NOT_KEPT_APART);
    return name;
  }
  const { provider, model, baseUrl } = await withOwnKey(route, profile);
  await api.addModel(name, provider, model, baseUrl, undefined, undefined, profile);
  return name;
}
