import { parseEndpoint } from '../../shared/models/endpoint.ts';
import { explicitManagedProviderSlot } from '../../shared/models/managed-route.ts';
import {
  envKeyForCustomProvider,
  personalCredentialSlot,
  personalEnvKeyForUrl,
} from '../../shared/models/provider-keys.ts';
import {
  canonicalProviderBaseUrl,
  LOCAL_PRESETS,
  namedAddress,
  OAUTH_LOGIN_PROVIDERS,
  PROVIDER_ENV_KEYS,
  type ServerPreset,
} from '../../shared/models/providers.ts';
import { withoutUnseen } from '../plain-signs.ts';
import { OPENAI_COMPATIBLE_BASE_URLS } from './providers.ts';

/** A server of the user's own; "custom:NAME" is one that is bound to its address and key. */
export const isCustomProvider = (provider: string) => provider === 'custom' || provider.startsWith('custom:');

/** The NAME of "custom:NAME"; empty for every other provider. */
export const boundProviderName = (provider: string) => /^custom:(.*)/.exec(provider)?.[1] ?? '';

export const isCompatibleProvider = (provider: string) => Object.hasOwn(OPENAI_COMPATIBLE_BASE_URLS, provider);

function localPresetForProvider(provider: string): ServerPreset | null {
  return LOCAL_PRESETS.find(({ id, group }) => id === provider && group === 'local') ?? null;
}

/** Whether the user says where the provider is; the others have an address of their own. */
export const takesAddress = (provider: string) =>
  isCustomProvider(provider) || localPresetForProvider(provider) !== null;

/** Empty lets the main process fill in the provider's own address. */
export function modelConfigBaseUrlForProvider(provider: string, baseUrl: string): string {
  return takesAddress(provider) ? baseUrl.trim() : (namedAddress(provider, baseUrl) ?? '');
}

/** The address after another provider was chosen from a list. */
export function addressAfterChoice(provider: string, typed: string): string {
  return localPresetForProvider(provider)?.baseUrl ?? namedAddress(provider) ?? (provider === 'custom' ? typed : '');
}

/** A "custom" route at a well-known address is shown as that server. */
export function displayProviderFromConfig(provider: string, baseUrl: string): string {
  if (provider !== 'custom' || !baseUrl) return provider;
  return Object.entries(OPENAI_COMPATIBLE_BASE_URLS).find(([, url]) => url === baseUrl)?.[0] ?? provider;
}

export function resolveCompatEnvKey(baseUrl: string): string {
  return LOCAL_PRESETS.find((preset) => preset.baseUrl === baseUrl)?.envKey ?? envKeyForCustomProvider('', baseUrl);
}

/**
 * The vendor's own address, if the user has a key for a vendor that the managed service offers too. No plain route
 * reads such a key: the provider has to be bound to this address.
 */
export function ownKeyAddress(provider: string, env: Readonly<Record<string, string>>): string | undefined {
  const address = explicitManagedProviderSlot(provider) && canonicalProviderBaseUrl(provider);
  return address && env[personalEnvKeyForUrl('', address)]?.trim() ? address : undefined;
}

/** Where in `.env` the key of a vendor is kept; empty when it takes none, or when the address tells. */
export function vendorKeyVariable(provider: string, local: boolean): string {
  if (takesAddress(provider) || OAUTH_LOGIN_PROVIDERS.includes(provider)) return '';
  const variable = Object.hasOwn(PROVIDER_ENV_KEYS, provider) ? (PROVIDER_ENV_KEYS[provider] ?? '') : '';
  return local ? personalCredentialSlot(variable) : variable;
}

/** What a provider can be bound to: HTTP, and no password in it. */
export function isServerAddress(text: string): boolean {
  const url = parseEndpoint(text);
  return url !== null && /^https?:$/.test(url.protocol) && !url.username && !url.password;
}

/** The server's address out of that of a request, which many a vendor's guide shows in its place. */
export const serverAddressIn = (typed: string): string =>
  withoutUnseen(typed).replace(/\/chat\/completions\/?\s*$/, '');
