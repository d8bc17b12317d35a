import { randomUUID } from 'node:crypto';
import { AUX_TASK_SLOTS } from '../../shared/models/auxiliary-tasks.ts';
import { normalizeLibraryApiModeField } from '../../shared/models/model-route.ts';
import { customProviderEnvKey, isOwnServer, providerNameKey } from '../../shared/models/provider-keys.ts';
import type { SavedModel } from '../../shared/models/saved-model.ts';
import { isRecord, listOf, textOf } from '../../shared/record.ts';
import { managedProviderKeys } from '../box-manifest/index.ts';
import {
  editConfig,
  getSecret,
  hasOwnKey,
  NO_KEY,
  readConfigDocument,
  readEnv,
  rowWithKeyFor,
  setEnvValue,
} from '../engine-files/index.ts';
import { valueAt } from '../shared-files/index.ts';
import { keepDefaultsKey } from './defaults-key.ts';
import { changeModels, libraryExists } from './library.ts';
import { shippedRows } from './shipped.ts';

interface CustomProvider {
  name: string;
  model: string;
  baseUrl: string;
  apiKey: string;
  hasKey: boolean;
  apiMode: unknown;
}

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
      hasKey: Boolean(text(entry.api_key) || getSecret(text(entry.key_env), profile)),
      apiMode: entry.api_mode,
    }))
    .filter(({ model, baseUrl }) => model && baseUrl);
}

function adopt(provider: CustomProvider, profile?: string): SavedModel[] {
  const { name, model, baseUrl, hasKey } = provider;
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
  // Under the plain name "custom" the engine would send the general keys to a server that has its own, or wants none.
  const bound = {
    provider: `custom:${providerNameKey(name)}`,
    ...(isOwnServer(baseUrl) && { keyless: true as const }),
  };
  const route = hasKey ? bound : { provider: 'custom' };
  const mode = apiMode === undefined ? {} : { apiMode };
  return [{ id: randomUUID(), name, ...route, model, baseUrl, ...mode, createdAt: Date.now() }];
}

/**
 * Before the first library is made, and before anybody asks for a default. Under the plain name "custom" the engine
 * doesn't look for the key that the user has written beside the server's name, and chats would be refused for want of one.
 */
export function nameServersAtFirstStart(profiles: readonly string[]): void {
  if (libraryExists()) return;
  for (const profile of profiles)
    try {
      keepDefaultsKey(profile, profiles);
      nameServersWithKey(profile);
    } catch (error) {
      // The route stays as it is, and asks for its key.
      console.warn('[models] a default was not named after its server:', profile, (error as Error).message);
    }
}

function nameServersWithKey(profile: string): void {
  const config = readConfigDocument(profile);
  const plain = [['model'], ...AUX_TASK_SLOTS.map((task) => ['auxiliary', task])].flatMap((path) => {
    const route = valueAt(config, path);
    const isPlain = isRecord(route) && textOf(route.provider).trim() === 'custom' && !route.api_key;
    const server = isPlain && { provider: 'custom', baseUrl: textOf(route.base_url) };
    const row = server ? rowWithKeyFor(server, config, profile) : undefined;
    return row?.name && hasOwnKey(row, profile)
      ? { path, provider: `custom:${providerNameKey(textOf(row.name))}` }
      : [];
  });
  editConfig(profile, (document) => {
    for (const { path, provider } of plain) document.set([...path, 'provider'], provider);
  });
}

/** Its field shows the key from there. */
function copyKey({ name, apiKey }: CustomProvider, profile?: string): void {
  const variable = customProviderEnvKey(name);
  if (!apiKey || apiKey === NO_KEY || Object.hasOwn(readEnv(profile), variable)) return;
  setEnvValue(variable, apiKey, profile);
}
