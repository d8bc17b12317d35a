import { MODEL_PROVIDER_CATALOG } from '../../shared/models/provider-catalog.ts';
import { providerChoice } from '../../shared/models/providers.ts';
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

/** A key of the texts, or what is to be shown as it stands. */
export function providerLabelKey(provider: string): string {
  return PROVIDERS.options.find(({ value }) => value === providerChoice(provider))?.label ?? provider;
}
