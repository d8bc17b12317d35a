/** Servers of the user's own: under which provider a route reaches one, and which key that gets there. */
import type { PersonalProvider, RoutedServer } from '../../shared/models/model-change.ts';
import { isSameEndpoint, isSameHost, type ModelRoute } from '../../shared/models/model-route.ts';
import {
  CUSTOM_API_KEY_ENV,
  customProviderEnvKey,
  envKeyForCustomProvider,
} from '../../shared/models/provider-keys.ts';
import { LOCAL_PRESETS } from '../../shared/models/providers.ts';
import { textOf } from '../../shared/record.ts';
import { managedProviderKeys } from '../box-manifest/index.ts';
import {
  certainSecretMap,
  getAuxiliaryConfig,
  getModelConfig,
  planPersonalBinding,
  providerAccounts,
  readConfigDocument,
  rowWithKeyFor,
  setEnvValues,
} from '../engine-files/index.ts';
import { bindOwnServer, keepKeysFromStrangers, readModels } from '../model-library/index.ts';
import { validateChatReadiness } from '../models/index.ts';
import { publishIfUnchanged, refusedChange } from '../shared-files/index.ts';

const isPlainServer = (provider: string) =>
  provider === 'custom' || LOCAL_PRESETS.some(({ id, group }) => group === 'local' && id === provider);

/**
 * The plain name of a server that has no provider of its own, and so gets the general keys. It goes on so for as long as
 * chats can use it, also for another model or at another address of its host.
 */
function plainProviderOf({ provider, baseUrl, key, formerUrl }: PersonalProvider, profile: string): string | undefined {
  const isPlain = isPlainServer(provider);
  const moves = formerUrl !== undefined && !isSameEndpoint(formerUrl, baseUrl);
  if (key !== undefined || !(isPlain || moves)) return undefined;

  const routes = [...readModels(), getModelConfig(profile), ...getAuxiliaryConfig(profile)];
  const plainAt = (address: string) =>
    routes
      .filter((it) => isPlainServer(it.provider) && isSameEndpoint(it.baseUrl, address) && !lacksKey(profile, it))
      .map((it) => it.provider);
  const here = plainAt(baseUrl);
  if (formerUrl && !moves && here.includes(provider)) return provider; // Only its model or its name has changed.

  const config = readConfigDocument(profile);
  const hasKey = (from?: string) =>
    rowWithKeyFor({ provider, baseUrl, formerUrl: from }, config, profile) !== undefined;
  if (hasKey()) return undefined;
  const isAlongside = moves && isSameHost(formerUrl, baseUrl) && !hasKey(formerUrl);
  const [plain] = isAlongside ? [...here, ...plainAt(formerUrl)] : here;
  return plain && isPlain ? provider : plain;
}

/** The engine takes a row of this name for each route that has the plain name, wherever that leads. */
const isPlainElsewhere = ({ provider, baseUrl }: RoutedServer, profiles: readonly string[]) =>
  isPlainServer(provider) &&
  [...readModels(), ...profiles.flatMap((it) => [getModelConfig(it), ...getAuxiliaryConfig(it)])].some(
    (it) => it.provider === provider && !isSameEndpoint(it.baseUrl, baseUrl),
  );

/** What an agent knows at the address already is another server, which gets no key of the one that is to move there. */
function isKnownAt(baseUrl: string, profiles: readonly string[]): boolean {
  const routes = [...readModels(), ...profiles.flatMap((it) => [getModelConfig(it), ...getAuxiliaryConfig(it)])];
  const bound = profiles.flatMap((it) => providerAccounts(readConfigDocument(it)));
  return [...routes.map((it) => it.baseUrl), ...bound.map((it) => it.endpoint)].some((it) =>
    isSameEndpoint(it, baseUrl),
  );
}

/** Where in `.env` the key is kept that a server gets while none is typed; '' for elsewhere, null when it gets none. */
export function findServerKey(server: RoutedServer, profile: string, profiles: readonly string[]): string | null {
  const movesServer = server.movesServer && !isKnownAt(server.baseUrl, profiles);
  const row = rowWithKeyFor({ ...server, movesServer }, readConfigDocument(profile), profile);
  // A key that was written beside the name is copied there for its field.
  if (row) return textOf(row.key_env) || (row.api_key ? customProviderEnvKey(textOf(row.name)) : '');
  if (!plainProviderOf({ ...server, model: '' }, profile)) return null;
  const variable = envKeyForCustomProvider('', server.baseUrl);
  return variable === CUSTOM_API_KEY_ENV ? '' : variable;
}

function lacksKey(profile: string, { provider, model, baseUrl }: ModelRoute): boolean {
  const readiness = validateChatReadiness(profile, { provider, model, baseUrl });
  return !readiness.ok && readiness.code === 'MISSING_API_KEY';
}

/**
 * Saves a provider of the user's own with its key: both, or neither. Also answers which of the profiles have to take it
 * over, so that none sends a new server the key of another. Throws what the user is to read.
 */
export function savePersonalProvider(
  input: PersonalProvider,
  profile: string,
  profiles: readonly string[],
): { provider: string; changed: string[] } {
  const plain = plainProviderOf(input, profile);
  if (plain) return { provider: plain, changed: [] };
  const movesServer = input.movesServer && input.key === undefined && !isKnownAt(input.baseUrl, profiles);
  keepKeysFromStrangers(profile); // In a new profile a stranger's server would count as one of the user's own.
  const { configFile, before, content, provider, keyEnv, ownKeyOnly } = planPersonalBinding(
    { ...input, movesServer, provider: isPlainElsewhere(input, profiles) ? 'custom' : input.provider },
    profile,
    profiles.flatMap(managedProviderKeys),
    profiles,
  );
  const isNewText = content !== Buffer.from(before ?? []).toString();
  if (isNewText && !publishIfUnchanged(configFile, before, content)) throw refusedChange('providersChanged');
  let isNewKey = false;
  try {
    if (input.key !== undefined) isNewKey = setEnvValues({ [keyEnv]: input.key }, profile);
  } catch (cause) {
    publishIfUnchanged(configFile, Buffer.from(content), Buffer.from(before ?? []).toString());
    throw refusedChange('keyNotSaved', { cause });
  }
  const keyless = ownKeyOnly ? { keyless: true as const } : {};
  const server = {
    ...keyless,
    provider,
    baseUrl: input.baseUrl,
    model: input.model.trim(),
    formerUrl: input.formerUrl,
    movesServer,
  };
  // Where nobody can tell now whether the server has a key, that is looked at before the engine starts.
  const certain = profiles.filter((it) => it === profile || certainSecretMap(it));
  const changed = bindOwnServer(server, certain);
  return { provider, changed: isNewText || isNewKey ? [...new Set([profile, ...changed])] : changed };
}
