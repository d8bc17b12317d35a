/*
 * Asks providers for their model lists and answers two questions from them: which models there
 * are, and how many tokens a model's window holds. Both settle address, key and permission through
 * endpointOf, then fetch through list, which joins simultaneous requests. They share one map of
 * listings, but the model list wants a recent one while the window takes any age. Providers with
 * an OAuth login get their models another way and no window from a listing.
 */
import { parseEndpoint } from '../../../shared/models/endpoint.ts';
import type { ProviderModelDiscovery } from '../../../shared/models/model-discovery.ts';
import { MODEL_PROVIDER_CATALOG } from '../../../shared/models/provider-catalog.ts';
import { isLocalBaseUrl } from '../../../shared/models/provider-keys.ts';
import {
  canonicalProviderBaseUrl,
  LOCAL_PRESETS,
  namedAddress,
  OAUTH_LOGIN_PROVIDERS,
} from '../../../shared/models/providers.ts';
import { getModelContextLengthOverride, readConfigDocument } from '../../engine-files/index.ts';
import { enginePlace } from '../../engine-state/index.ts';
import { namedCustomBaseUrl } from '../base-url.ts';
import { type EndpointListing, type ListingRefusal, listEndpoint } from './endpoint-listing.ts';
import { discoverOAuthModels } from './signed-in.ts';
import { storedKeyFor } from './stored-key.ts';

/**
 * Five minutes; a listing of exactly that age is fetched again.
 */
const REUSE_MS = 300_000;
const LOCAL_NO_KEY_PROVIDERS = LOCAL_PRESETS.filter(({ group }) => group === 'local').map(({ id }) => id);
const WITHOUT_LISTING = ['', 'auto', ...MODEL_PROVIDER_CATALOG.filter((row) => row.listsNoModels).map(({ id }) => id)];

interface Endpoint {
  provider: string;
  baseUrl: string;
  /** Empty when there is none. */
  key: string;
  /**
   * True with a key, for the local presets and for a local address. Callers have to look at it
   * before they call list, which doesn't check it.
   */
  mayBeAsked: boolean;
  cacheKey: string;
}

/** What providers say of their models, kept for this run. */
export function createModelDiscovery() {
  const listings = new Map<string, EndpointListing & { at: number }>();
  const underWay = new Map<string, Promise<EndpointListing | ListingRefusal | undefined>>();

  /** Nothing when the endpoint gives no list. Chats that open together share one request. */
  function list({ provider, baseUrl, key, cacheKey }: Endpoint): Promise<EndpointListing | ListingRefusal | undefined> {
    // The key is part of the flight though not of the cache key: a request with a newly typed key
    // must not be handed the refusal that another key is about to get.
    const flight = `${cacheKey}\n${key}`;
    const listed =
      underWay.get(flight) ??
      listEndpoint(provider, baseUrl, key)
        .then((listing) => {
          // Refusals are strings and aren't kept, so the next question asks the endpoint again.
          if (typeof listing !== 'string') listings.set(cacheKey, { ...listing, at: Date.now() });
          return listing;
        })
        .catch(() => undefined) // A half-typed address, say: the caller tells.
        .finally(() => underWay.delete(flight));
    // The entry is always set before the cleanup above removes it, because finally runs its
    // callback only after this function has returned.
    underWay.set(flight, listed);
    return listed;
  }

  async function discoverProviderModels(
    provider: string,
    baseUrl: string,
    apiKey: string,
    profile: string,
  ): Promise<ProviderModelDiscovery> {
    const id = provider.trim().toLowerCase();
    if (OAUTH_LOGIN_PROVIDERS.includes(id))
      return { models: await discoverOAuthModels(id, profile), status: 'ok', cached: false };
    const endpoint = endpointOf(id, baseUrl, apiKey, profile);
    // An engine elsewhere has keys that aren't known here, and its own idea of "localhost".
    const isElsewhere = enginePlace() !== 'local' && (!endpoint?.mayBeAsked || isLocalBaseUrl(endpoint.baseUrl));
    // Has to come before the no-key answer: with an engine elsewhere, a key that is lacking here
    // says nothing about the engine's.
    if (!endpoint || isElsewhere) return { models: [], status: 'unsupported', cached: false };
    if (!endpoint.mayBeAsked) return { models: [], status: 'no-key', cached: false };

    const known = listings.get(endpoint.cacheKey);
    const cached = known !== undefined && Date.now() - known.at < REUSE_MS;
    const listing = cached ? known : await list(endpoint);
    if (!listing || listing === 'not-found') {
      const lacksPath = listing && id === 'custom' && parseEndpoint(endpoint.baseUrl)?.pathname === '/';
      return { models: [], status: 'error', cached: false, ...(lacksPath && { lacksPath }) };
    }
    if (listing === 'key-refused')
      return { models: [], status: endpoint.key ? 'key-refused' : 'no-key', cached: false };
    return { models: listing.models, freeModels: listing.freeModels, status: 'ok', cached };
  }

  /** Tokens; null when neither the profile nor the provider says. An endpoint is asked for this only once. */
  async function getModelContextWindow(
    provider: string,
    model: string,
    baseUrl: string,
    profile: string,
  ): Promise<number | null> {
    const [id, name] = [provider.trim().toLowerCase(), model.trim()];
    if (!name) return null;
    // The profile's own number wins and saves the request.
    const own = getModelContextLengthOverride(profile, { provider: id, model: name, baseUrl });
    if (own) return own.contextLength;
    const endpoint = OAUTH_LOGIN_PROVIDERS.includes(id) ? undefined : endpointOf(id, baseUrl, '', profile);
    if (!endpoint) return null;
    // The age is ignored on purpose of the single request: a listing of an hour ago still answers
    // here, though discoverProviderModels would renew it.
    const listing = listings.get(endpoint.cacheKey) ?? (endpoint.mayBeAsked ? await list(endpoint) : undefined);
    // A refusal, a failed request, an unlisted model and a window of zero all end as null.
    return (typeof listing === 'object' && listing.windows.get(name)) || null;
  }

  return { discoverProviderModels, getModelContextWindow };
}

function endpointOf(provider: string, asked: string, apiKey: string, profile: string): Endpoint | undefined {
  if (WITHOUT_LISTING.includes(provider)) return undefined;
  // A function, so that the config is read only when no earlier source gives an address. Plain
  // "custom" names no entry that could be looked up.
  const named = () => (provider === 'custom' ? '' : namedCustomBaseUrl(readConfigDocument(profile), provider));
  const baseUrl = (
    asked.trim() ||
    canonicalProviderBaseUrl(provider) ||
    namedAddress(provider) ||
    named() ||
    ''
  ).replace(/\/+$/, '');
  // Also ends the case where no address was found at all, as the empty text is no web address.
  if (!/^https?:/.test(parseEndpoint(baseUrl)?.href ?? '')) return undefined;
  // A key that was passed in goes before the stored one. The lookup gets the address too, since a
  // stored key isn't meant for every endpoint.
  const key = apiKey.trim() || storedKeyFor(provider, baseUrl, profile);
  const mayBeAsked = key !== '' || LOCAL_NO_KEY_PROVIDERS.includes(provider) || isLocalBaseUrl(baseUrl);
  return { provider, baseUrl, key, mayBeAsked, cacheKey: `${provider}|${baseUrl.toLowerCase()}` };
}
