import { randomUUID } from 'node:crypto';
import { normalizeLibraryApiModeField } from '../../shared/models/model-route.ts';
import { expectedEnvKeyForUrl, hostDerivedEnvKeyForUrl, providerNameKey } from '../../shared/models/provider-keys.ts';
import type { SavedModel } from '../../shared/models/saved-model.ts';
import { isRecord, listOf } from '../../shared/record.ts';
import { managedProviderKeys } from '../box-manifest/index.ts';
import { getsOwnKeyOnly, NO_KEY, readConfigDocument, readEnv, setEnvValue } from '../engine-files/index.ts';
import { changeModels, libraryExists } from './library.ts';
import { shippedRows } from './shipped.ts';

interface CustomProvider {
  name: string;
  model: string;
  baseUrl: string;
  apiKey: string;
  apiMode: unknown;
}

/** The engine tries these for endpoints of every kind: one provider's key must not stand there. */
const GENERAL_KEYS = ['CUSTOM_API_KEY', 'OPENAI_API_KEY', 'ANTHROPIC_API_KEY'];

/** Makes the library if there never was one. A damaged one counts as there. */
export function ensureLibrary(): void {
  if (!libraryExists()) seedDefaults();
}

/** The first library: the models that ship with the application, and the providers that the profile names already. */
export function seedDefaults(profile?: string, relayEndpoint = ''): SavedModel[] {
  const seeded = shippedRows(relayEndpoint);
  try {
    // A box's models have rows of their own, which go when the box does.
    const ofBox = managedProviderKeys(profile);
    const own = loadCustomProviders(profile).filter(({ name }) => !ofBox.includes(name));
    for (const provider of own) seeded.push(...adopt(provider, profile));
  } catch (error) {
    console.error('Failed to load custom providers:', error);
  }
  // Another instance may have been quicker.
  changeModels((rows) => (rows.length > 0 ? rows : seeded));
  return seeded;
}

/** The entries of `custom_providers` that name a model and an address, in the order of the file. */
function loadCustomProviders(profile?: string): CustomProvider[] {
  const listed = readConfigDocument(profile).custom_providers;
  const text = (value: unknown) => (['string', 'number'].includes(typeof value) ? String(value).trim() : '');
  return listOf(listed)
    .filter(isRecord)
    .map((entry) => ({
      name: text(entry.name) || 'Custom',
      model: text(entry.model),
      baseUrl: text(entry.base_url),
      apiKey: text(entry.api_key),
      apiMode: entry.api_mode,
    }))
    .filter(({ model, baseUrl }) => model && baseUrl);
}

function adopt(provider: CustomProvider, profile?: string): SavedModel[] {
  const { name, model, baseUrl } = provider;
  let apiMode: SavedModel['apiMode'];
  try {
    apiMode = normalizeLibraryApiModeField(provider.apiMode).value;
  } catch {
    console.warn(`Skipping custom provider ${name}: invalid apiMode`);
    return [];
  }
  try {
    copyKey(provider, profile);
  } catch {
    // The key stays in `config.yaml`, where the engine finds it too.
  }
  // Under the plain name "custom" the engine would send the general keys to a server that was bound without them.
  const bound = `custom:${providerNameKey(name)}`;
  const route = getsOwnKeyOnly({ provider: bound, baseUrl }, profile)
    ? { provider: bound, keyless: true as const }
    : { provider: 'custom' };
  const mode = apiMode === undefined ? {} : { apiMode };
  return [{ id: randomUUID(), name, ...route, model, baseUrl, ...mode, createdAt: Date.now() }];
}

function copyKey({ name, baseUrl, apiKey }: CustomProvider, profile?: string): void {
  if (!apiKey || apiKey === NO_KEY) return;
  const own = `CUSTOM_PROVIDER_${name.replace(/[^A-Za-z0-9]/g, '_').toUpperCase()}_KEY`;
  for (const key of [own, expectedEnvKeyForUrl(baseUrl), hostDerivedEnvKeyForUrl(baseUrl)]) {
    if (key && !GENERAL_KEYS.includes(key) && !Object.hasOwn(readEnv(profile), key)) setEnvValue(key, apiKey, profile);
  }
}
