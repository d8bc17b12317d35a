/** What the catalog of providers tells about an id, an address or a key. */
import { MODEL_PROVIDER_CATALOG, type ModelProvider } from './provider-catalog.ts';

const idsOf = ({ id, otherIds = [], engineIds = [] }: ModelProvider) => [id, ...otherIds, ...engineIds];

/** Every id with what `read` finds in its row; without the ids for which it finds nothing. */
function byId<T>(read: (row: ModelProvider, id: string) => T | undefined): Readonly<Record<string, T>> {
  const entries = MODEL_PROVIDER_CATALOG.flatMap((row) => idsOf(row).map((id) => [id, read(row, id)] as const));
  return Object.fromEntries(entries.filter((entry): entry is readonly [string, T] => entry[1] !== undefined));
}

const idsWhere = (applies: (row: ModelProvider) => unknown) =>
  MODEL_PROVIDER_CATALOG.filter(applies).map(({ id }) => id);

/** Where a provider is reached when its route names no address. The engine knows those that are missing here. */
export const PROVIDER_BASE_URLS = byId(({ address, engineIds }, id) => (engineIds?.includes(id) ? undefined : address));

/** The `.env` key that holds a provider's credential. */
export const PROVIDER_ENV_KEYS = byId(({ envKey, idTellsNoKey }) => (idTellsNoKey ? undefined : envKey));

/** The credential that an endpoint wants, by the domain that serves it. */
export const URL_KEY_MAP: readonly (readonly [domain: string, envKey: string])[] = MODEL_PROVIDER_CATALOG.flatMap(
  ({ domains = [], envKey }) => (envKey ? domains.map((domain) => [domain, envKey] as const) : []),
);

/** The providers for which the engine also tries the general keys. */
export const OPENAI_COMPAT_PROVIDERS = idsWhere(({ generalKeys }) => generalKeys);

/** The providers that the engine signs in to by itself, so that they need no key. */
export const OAUTH_LOGIN_PROVIDERS = idsWhere(({ signIn }) => signIn);

export interface ServerPreset {
  id: string;
  /** "local" for servers on the user's own machine. */
  group: 'local' | 'remote';
  baseUrl: string;
  envKey?: string;
}

/** The OpenAI-compatible servers that the route editor and the set-up screen offer. */
export const LOCAL_PRESETS: readonly ServerPreset[] = (['local', 'remote'] as const).flatMap((group) =>
  MODEL_PROVIDER_CATALOG.filter(({ preset }) => preset === group).map(({ id, address = '', envKey }) => ({
    id,
    group,
    baseUrl: address,
    envKey,
  })),
);

export function canonicalProviderBaseUrl(provider: string): string | undefined {
  const id = provider.toLowerCase();
  return Object.hasOwn(PROVIDER_BASE_URLS, id) ? PROVIDER_BASE_URLS[id] : undefined;
}

/** All ids of the service that this id names. */
export function idsOfSameService(provider: string): readonly string[] {
  const row = MODEL_PROVIDER_CATALOG.find((it) => idsOf(it).includes(provider));
  return row ? idsOf(row) : [provider];
}
