import { parseEndpoint } from '../../../shared/models/endpoint.ts';
import type { PersonalProvider } from '../../../shared/models/model-change.ts';
import { isSameEndpoint, normalizeModelBaseUrl } from '../../../shared/models/model-route.ts';
import {
  envKeyForCustomProvider,
  isLocalBaseUrl,
  isOwnServer,
  personalCredentialSlot,
  personalEnvKeyForUrl,
  providerNameKey,
} from '../../../shared/models/provider-keys.ts';
import { profileKey, profilePaths } from '../../profile-paths/index.ts';
import {
  type FileImage,
  inYamlFile,
  isMapping,
  openYaml,
  refusedChange,
  settledBytes,
  sharedText,
} from '../../shared-files/index.ts';
import {
  keepKeyWithServer,
  mayHaveValue,
  NO_KEY,
  rowWithKeyFor,
  sharedVariable,
  variableForKey,
} from './server-keys.ts';
import { isAt, isNamed, nameForServer, type ProviderRow } from './server-names.ts';

/** A change of the profile's `config.yaml` that is still to be published. */
interface PersonalBindingPlan {
  configFile: string;
  /** The file that was planned on. Publish with `publishIfUnchanged`, so that nobody's change in between is lost. */
  before: FileImage;
  content: string;
  provider: string;
  /** Where the key belongs in `.env`; it never gets into `content`. */
  keyEnv: string;
  /** From now on the server gets this key or none, in every profile. */
  ownKeyOnly: boolean;
}

/**
 * Plans the `custom_providers` row of a provider of the user's own. A new server gets a name that is free in all of
 * `profiles`. Throws what the user is to read.
 */
export function planPersonalBinding(
  input: PersonalProvider,
  profile: string | null | undefined,
  boxKeys: readonly string[],
  profiles: readonly string[] = [profileKey(profile)],
): PersonalBindingPlan {
  const { configFile } = profilePaths(profile);
  const model = input.model.trim();
  if (!model || !isPlainHttpUrl(input.baseUrl)) throw refusedChange('bindingIncomplete');

  const before = settledBytes(configFile);
  const config = inYamlFile(configFile, () => openYaml(before ? sharedText(before, configFile) : ''));
  keepKeyWithServer(config);
  const rows = config.get('custom_providers') ?? [];
  if (!Array.isArray(rows)) throw refusedChange('providersNoList');

  const { baseUrl: address, key } = input;
  const isOwn = isOwnServer(address);
  const wish = input.provider === 'custom' ? undefined : input.provider;
  const source = key === undefined ? rowWithKeyFor(input, config.get([]), profile) : undefined;
  // A name belongs to one address.
  const isElsewhere = rows.some((row) => isNamed(row, providerNameKey(wish ?? '')) && !isAt(row, address));
  const wished = !isElsewhere && (!isOwn || wish?.startsWith('custom:')) && wish;
  const known = isAt(source, address) && typeof source.name === 'string' && source.name;
  const name = providerNameKey(
    wished || known || nameForServer(address, { profiles, taken: boxKeys, profile: profileKey(profile), wish }),
  );
  if (!name) throw refusedChange('providerNameMissing');
  const named = rows.filter((row) => isNamed(row, name));
  if (named.length > 1 || isTaken(name, config.get('providers'), boxKeys)) {
    throw refusedChange('providerNameTaken');
  }

  const [old] = named;
  const keyed = source ?? old;
  const saved = key === undefined ? keyInUse(keyed, name, address, profile) : undefined;
  const others = rows.filter((row) => row !== old);
  const keyEnv = saved ?? variableForKey(name, address, others);
  const { api_key: _, ...kept } = old ?? {};
  const clearKey = keyed?.api_key;
  const isForGeneralKeys = saved !== undefined && !clearKey && !keyed?.key_env;
  const row = {
    ...kept,
    ...(clearKey !== undefined && key === undefined && { api_key: clearKey }),
    name,
    base_url: normalizeModelBaseUrl(address),
    model: kept.model || model,
    ...(isForGeneralKeys ? sharedVariable(name, address, profile) : { key_env: keyEnv }),
    ...(input.apiMode && { api_mode: input.apiMode }),
    models: withModel(kept.models, model),
  };
  const index = old ? rows.indexOf(old) : rows.length;
  const content = inYamlFile(configFile, () => {
    config.set(['custom_providers', index], row);
    return config.text();
  });
  const moves = input.formerUrl !== undefined && !isSameEndpoint(input.formerUrl, address);
  const ownKeyOnly = isOwn && (!saved || clearKey === NO_KEY || moves);
  return { configFile, before, content, provider: `custom:${name}`, keyEnv, ownKeyOnly };
}

/** The variable with which a saved server goes on; nothing for one that can't be used for want of a key. */
function keyInUse(
  row: ProviderRow | undefined,
  name: string,
  baseUrl: string,
  profile: string | null | undefined,
): string | undefined {
  if (!row) return undefined;
  const variable =
    typeof row.key_env === 'string' && row.key_env
      ? personalCredentialSlot(row.key_env)
      : (row.api_key ? personalEnvKeyForUrl : envKeyForCustomProvider)(name, baseUrl);
  const needsNone = row.api_key || isLocalBaseUrl(baseUrl) || !isOwnServer(baseUrl);
  return needsNone || mayHaveValue(variable, profile) ? variable : undefined;
}

function isTaken(name: string, providers: unknown, boxKeys: readonly string[]): boolean {
  const keyed = isMapping(providers) ? Object.entries(providers) : [];
  const names = keyed.flatMap(([key, fields]) => [key, isMapping(fields) ? fields.name : undefined]);
  return [...names, ...boxKeys].some((taken) => typeof taken === 'string' && providerNameKey(taken) === name);
}

export function withModel(models: unknown, model: string): unknown {
  if (!Array.isArray(models)) return isMapping(models) ? { ...models, [model]: models[model] ?? {} } : { [model]: {} };
  const isListed = models.some((it) => it === model || (isMapping(it) && (it.id === model || it.name === model)));
  return isListed ? models : [...models, model];
}

export function isPlainHttpUrl(text: string): boolean {
  const url = parseEndpoint(text);
  return url !== null && ['http:', 'https:'].includes(url.protocol) && !url.username && !url.password;
}
