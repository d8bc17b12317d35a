import { MODEL_PROVIDER_CATALOG } from '../../shared/models/provider-catalog.ts';
import { providerChoice } from '../../shared/models/providers.ts';
import { boundProviderName } from './addresses.ts';
import { PROVIDERS } from './providers.ts';

/** The catalog knows more providers than the screens offer. */
const offered = MODEL_PROVIDER_CATALOG.filter((row) => row.offered);
const visibleProviderEntries = new Set(['auto', 'local', ...offered.map(({ id }) => id)]);
const visibleCredentialEntries = new Set(offered.map(({ envKey }) => envKey));

export const SUPPORTED_PROVIDER_IDS: ReadonlySet<string> = new Set(PROVIDERS.options.map(({ value }) => value));

export const isVisibleProviderEntry = (provider: string) => visibleProviderEntries.has(provider);

/** A key that is stored can always be seen and taken away. */
export function isVisibleCredentialEntry(variable: string, saved = ''): boolean {
  return visibleCredentialEntries.has(variable) || saved.trim() !== '';
}

/** The id of the vendor or server itself, also while it is bound to a key of the user's as "custom:NAME". */
export function plainProvider(provider: string): string {
  const name = providerChoice(boundProviderName(provider));
  return Object.hasOwn(PROVIDERS.labels, name) ? name : providerChoice(provider);
}

/** The one name that a provider has everywhere: a key of the texts, or what is to be shown as it stands. */
export function providerLabelKey(provider: string): string {
  const label = PROVIDERS.options.find(({ value }) => value === plainProvider(provider))?.label;
  return label ?? (boundProviderName(provider) || provider);
}

/** Nothing for a server that only its address tells from others. */
export const vendorLabelKey = (provider: string): string | undefined =>
  Object.hasOwn(PROVIDERS.labels, plainProvider(provider)) ? providerLabelKey(provider) : undefined;
