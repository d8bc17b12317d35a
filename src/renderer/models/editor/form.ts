import { isSameEndpoint } from '../../../shared/models/model-route.ts';
import {
  customProviderEnvKey,
  envKeyForCustomProvider,
  personalEnvKeyForUrl,
} from '../../../shared/models/provider-keys.ts';
import { isProvidersAddress, namedAddress, providerChoice } from '../../../shared/models/providers.ts';
import type { ListedModel, SavedModel } from '../../../shared/models/saved-model.ts';
import {
  addressAfterChoice,
  boundProviderName,
  detectProviderFromUrl,
  isCustomProvider,
  isServerAddress,
  takesAddress,
  vendorKeyVariable,
} from '../../providers/index.ts';

/** What stands in the model editor's fields. */
export interface ModelForm {
  name: string;
  provider: string;
  /** Until the provider is "chosen", it is guessed from the address. */
  providerIs: 'open' | 'guessed' | 'chosen';
  model: string;
  baseUrl: string;
  contextLength: string;
  vision: 'auto' | 'true' | 'false';
  /** As typed. Without one the server gets the key that it has. */
  key?: string;
}

export function formOf(row?: SavedModel): ModelForm {
  const { name = '', provider = 'custom', model = '', baseUrl = '', contextLength = 0, supportsVision } = row ?? {};
  return {
    name,
    provider,
    providerIs: row ? 'chosen' : 'open',
    model,
    baseUrl,
    contextLength: contextLength > 0 ? String(contextLength) : '',
    vision: typeof supportsVision === 'boolean' ? `${supportsVision}` : 'auto',
  };
}

export function withAddress(form: ModelForm, baseUrl: string): ModelForm {
  if (form.providerIs === 'chosen') return { ...form, baseUrl };
  const guess = detectProviderFromUrl(baseUrl);
  if (!guess) return { ...form, baseUrl, providerIs: 'open' };
  return guess === form.provider ? { ...form, baseUrl } : { ...form, baseUrl, provider: guess, providerIs: 'guessed' };
}

/** A key that was typed for one provider isn't meant for another. */
export function withChosenProvider({ key: _, ...form }: ModelForm, provider: string): ModelForm {
  return { ...form, provider, providerIs: 'chosen', baseUrl: addressAfterChoice(provider, form.baseUrl) };
}

/** Nobody else knows where a new server is. */
export const needsAddress = ({ provider }: ModelForm, row?: SavedModel): boolean => !row && provider === 'custom';

export function wrongFields(form: ModelForm, row?: SavedModel): ('name' | 'model' | 'baseUrl')[] {
  const isBlank = !form.baseUrl.trim();
  const hasBadAddress = isCustomProvider(form.provider) && !isBlank && !isServerAddress(form.baseUrl);
  const lacksAddress = isBlank && needsAddress(form, row);
  const blank = (['name', 'model'] as const).filter((field) => !form[field].trim());
  return hasBadAddress || lacksAddress || isElsewhere(form, row) ? [...blank, 'baseUrl'] : blank;
}

/** The address is none of the provider's, whose key it would get. A saved one may be the relay's or an appliance's. */
export function isElsewhere({ provider, baseUrl }: ModelForm, row?: SavedModel): boolean {
  const isSaved = row?.provider === provider && isSameEndpoint(row.baseUrl, baseUrl);
  if (!baseUrl.trim() || provider === 'auto' || takesAddress(provider) || isSaved) return false;
  const leadsElsewhere = namedAddress(provider) && detectProviderFromUrl(baseUrl) !== providerChoice(provider);
  return leadsElsewhere || !isProvidersAddress(provider, baseUrl);
}

/** Where the key of the form's vendor is kept; empty for the relay's models, and for a server of the user's own. */
export function vendorVariableOf({ provider }: ModelForm, row: ListedModel | undefined, local: boolean): string {
  return row?.managedEndpoint && row.provider === provider ? '' : vendorKeyVariable(provider, local);
}

/** The name after which a key is called where its address gives none. */
export const keyNameOf = ({ provider, name }: Pick<SavedModel, 'provider' | 'name'>) =>
  boundProviderName(provider) || name.trim();

/** The key of a row of an engine elsewhere, which keeps it under names that others share. */
export function storedKeyOf(row: ListedModel, env: Readonly<Record<string, string>>): string | undefined {
  const name = keyNameOf(row);
  const { baseUrl } = row;
  return [personalEnvKeyForUrl(name, baseUrl), envKeyForCustomProvider(name, baseUrl), customProviderEnvKey(name)]
    .map((variable) => env[variable])
    .find(Boolean);
}

/** Only a saved window of a server that no provider's name stands for can be linked to an account. */
export function mayLinkAccount(form: ModelForm, row: SavedModel): boolean {
  const saved = formOf(row);
  const isAsSaved = (['provider', 'model', 'baseUrl', 'contextLength'] as const).every((it) => form[it] === saved[it]);
  return isAsSaved && row.provider === 'custom' && saved.contextLength !== '';
}
