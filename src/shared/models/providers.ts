/** What the catalog of providers tells about an id, an address or a key. */
import { parseEndpoint } from './endpoint.ts';
import type { ModelProvider } from './model-provider.ts';
import { MODEL_PROVIDER_CATALOG } from './provider-catalog.ts';

const idsOf = ({ id, otherIds = [], engineIds = [] }: ModelProvider) => [id, ...otherIds, ...engineIds];

/** Every id with what `read` finds in its row; without the ids for which it finds nothing. */
function byId<T>(read: (row: ModelProvider, id: string) => T | undefined): Readonly<Record<string, T>> {
  const entries = MODEL_PROVIDER_CATALOG.flatMap((row) => idsOf(row).map((id) => [id, read(row, id)] as const));
  return Object.fromEntries(entries.filter((entry): entry is readonly [string, T] => entry[1] !== undefined));
}

const idsWhere = (applies: (row: ModelProvider) => unknown) =>
  MODEL_PROVIDER_CATALOG.filter(applies).map(({ id }) => id);

/** Where each provider is reached. */
export const PROVIDER_ADDRESSES = byId(({ address }) => address);

/** The address that a route is given when it names none. What is missing here is left to the engine. */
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

const rowOf = (provider: string) => {
  const id = provider.trim().toLowerCase();
  return MODEL_PROVIDER_CATALOG.find((row) => idsOf(row).includes(id));
};

/** All ids of the service that this id names. */
export function idsOfSameService(provider: string): readonly string[] {
  const row = rowOf(provider);
  return row ? idsOf(row) : [provider];
}

/** The id under which a provider is chosen. */
export const providerChoice = (provider: string): string => rowOf(provider)?.id ?? provider;

const hostsOf = ({ address, domains = [] }: ModelProvider) => [
  ...(address ? [new URL(address).hostname] : []),
  ...domains.flatMap((domain) => [domain, `api.${domain}`]),
];

/**
 * The provider to which an address leads when it is typed, also one that is half typed. Under other paths a vendor may
 * have a service with other keys or another protocol: where the path counts, such an address is a server of its own.
 */
export function providerAt(host: string, path: string): string | undefined {
  const row = MODEL_PROVIDER_CATALOG.find((it) => it.recognisedAs && hostsOf(it).includes(host));
  const isOther = row?.namesAddress && !new URL(row.address ?? '').pathname.startsWith(path.replace(/\/+$/, ''));
  return isOther || row?.recognisedAs === 'server' ? 'custom' : row?.id;
}

/** Whether the address is at one of the provider's own hosts. */
export function isProvidersAddress(provider: string, address: string): boolean {
  const [row, url] = [rowOf(provider), parseEndpoint(address)];
  if (!row || !url) return false;
  const own = row.address && new URL(row.address).origin;
  return url.origin === own || hostsOf(row).some((host) => url.origin === `https://${host}`);
}

/** The address that a new route of the provider names, at the typed one's host; undefined where it names none. */
export function namedAddress(provider: string, typed = ''): string | undefined {
  const { namesAddress, address } = rowOf(provider) ?? {};
  if (!namesAddress || !address) return undefined;
  return isProvidersAddress(provider, typed) ? new URL(new URL(address).pathname, typed.trim()).href : address;
}
