import { explicitManagedProviderSlot } from '../../../shared/models/managed-route.ts';
import {
  type ActiveModelConfig,
  isSameEndpoint,
  isSameHost,
  type ModelConfig,
  type ModelRoute,
} from '../../../shared/models/model-route.ts';
import { envKeyForCustomProvider, isOwnServer, personalEnvKeyForUrl } from '../../../shared/models/provider-keys.ts';
import {
  canonicalProviderBaseUrl,
  isProvidersAddress,
  namedAddress,
  OAUTH_LOGIN_PROVIDERS,
  providerChoice,
} from '../../../shared/models/providers.ts';
import type { SavedModel } from '../../../shared/models/saved-model.ts';
import {
  boundProviderName,
  displayProviderFromConfig,
  isCompatibleProvider,
  isCustomProvider,
  isServerAddress,
  resolveCompatEnvKey,
  vendorKeyVariable,
} from '../addresses.ts';
import { detectProviderFromUrl } from '../detection.ts';
import { OPENAI_COMPATIBLE_BASE_URLS, PROVIDER_CARDS } from '../providers.ts';

/** What stands in the editor's fields. */
export type RouteDraft = Omit<ModelRoute, 'apiMode'>;

/** The route that was in force when the editor last looked. */
export interface ActiveRoute extends ActiveModelConfig {
  /** Served by the managed relay, and so without a key of the user's. */
  managed: boolean;
}

export function activeRouteOf(config: ActiveModelConfig, library: readonly SavedModel[]): ActiveRoute {
  const isAtRelay = library.some((row) => row.managedEndpoint && isSameEndpoint(row.managedEndpoint, config.baseUrl));
  const managed = Boolean(explicitManagedProviderSlot(config.provider) && (config.managedDefaultProof || isAtRelay));
  return { ...config, managed };
}

export function draftOf({ provider, model, baseUrl }: ModelConfig): RouteDraft {
  // A vendor that was bound only for the sake of its key is still that vendor.
  const name = boundProviderName(provider);
  const isVendor = explicitManagedProviderSlot(name) && isSameEndpoint(canonicalProviderBaseUrl(name), baseUrl);
  const shown = isVendor ? name : displayProviderFromConfig(provider || 'auto', baseUrl);
  return { provider: providerChoice(shown), model, baseUrl };
}

/** After a press on a provider or a preset. The model stays. */
export function withProvider(draft: RouteDraft, id: string): RouteDraft {
  if (id !== 'local' && id !== 'custom') {
    return { ...draft, provider: id, baseUrl: OPENAI_COMPATIBLE_BASE_URLS[id] ?? namedAddress(id) ?? '' };
  }
  const typed = showsAddress(draft) ? draft.baseUrl : '';
  return { ...draft, provider: 'custom', baseUrl: typed || (OPENAI_COMPATIBLE_BASE_URLS.lmstudio ?? '') };
}

export const showsAddress = ({ provider }: RouteDraft) => isCustomProvider(provider) || isCompatibleProvider(provider);

/** A server that has no button of its own among the providers. */
export const isOtherServer = (draft: RouteDraft) =>
  showsAddress(draft) && !PROVIDER_CARDS.some(({ id }) => id === draft.provider);

/** Provider and address are still those in force. */
export function staysAtServer(draft: RouteDraft, active: ActiveRoute): boolean {
  return draft.provider === draftOf(active).provider && isSameEndpoint(draft.baseUrl, active.baseUrl);
}

/** The provider under which the draft's server is bound. A name belongs to one address: another gets its host's. */
export function providerToBind(draft: RouteDraft, active: ActiveRoute): string {
  const named = isCompatibleProvider(draft.provider) ? OPENAI_COMPATIBLE_BASE_URLS[draft.provider] : active.baseUrl;
  return isSameEndpoint(draft.baseUrl, named) ? draft.provider : 'custom';
}

/** A typed address leads to the provider that is chosen for it, where the route can name the address. */
export function ledByAddress(draft: RouteDraft, active: ActiveRoute): RouteDraft {
  const provider =
    showsAddress(draft) && providerToBind(draft, active) === 'custom' && detectProviderFromUrl(draft.baseUrl);
  if (!provider || !isProvidersAddress(provider, draft.baseUrl)) return draft;
  const baseUrl = namedAddress(provider, draft.baseUrl);
  return baseUrl ? { ...draft, provider, baseUrl } : draft;
}

const staysManaged = (draft: RouteDraft, active: ActiveRoute) => active.managed && staysAtServer(draft, active);

/**
 * Only its binding says how the key of a server of the user's own is called. Until then it stays out of `.env`: under a
 * name that others share it would replace their key, and go to them.
 */
export function keyWaitsForBinding(draft: RouteDraft, active: ActiveRoute, local: boolean): boolean {
  return local && showsAddress(draft) && isOwnServer(draft.baseUrl) && !staysManaged(draft, active);
}

/** Where in `.env` the draft's key is kept; empty when it takes none, or has no place yet. */
export function keyVariableOf(draft: RouteDraft, active: ActiveRoute, local: boolean): string {
  const { provider, baseUrl } = draft;
  if (OAUTH_LOGIN_PROVIDERS.includes(provider) || staysManaged(draft, active)) return '';
  if (!showsAddress(draft)) return vendorKeyVariable(provider, local);
  if (!local) return resolveCompatEnvKey(baseUrl.trim());
  if (!isOwnServer(baseUrl)) return personalEnvKeyForUrl('', baseUrl);
  const takesKeyAlong = draft.provider === draftOf(active).provider && isSameHost(active.baseUrl, baseUrl);
  if (!takesKeyAlong) return '';
  return active.keyVariable ?? envKeyForCustomProvider(boundProviderName(active.provider), baseUrl);
}

/** The fields that keep the draft from being a route. */
export function missingIn(draft: RouteDraft): (keyof RouteDraft)[] {
  if (draft.provider === 'auto') return ['provider'];
  // The engine knows the address of a bound provider by its name.
  const mayBeEmpty = !draft.baseUrl.trim() && boundProviderName(draft.provider) !== '';
  const lacksAddress = showsAddress(draft) && !mayBeEmpty && !isServerAddress(draft.baseUrl);
  return [...(lacksAddress ? (['baseUrl'] as const) : []), ...(draft.model.trim() ? [] : (['model'] as const))];
}
