import type { PersonalProvider } from '../../../shared/models/model-change.ts';
import { normalizeModelBaseUrl } from '../../../shared/models/model-route.ts';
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
import { certainSecretMap } from '../keys/command-secrets.ts';
import { getSecret } from '../keys/secrets.ts';
import { isAt, isNamed, nameForServer } from './server-names.ts';

/** With this as its key the engine looks for no other. Without any it would try the general ones. */
export const NO_KEY = 'no-key-required';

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
  const rows = config.get('custom_providers') ?? [];
  if (!Array.isArray(rows)) throw refusedChange('providersNoList');

  const isOwn = isOwnServer(input.baseUrl);
  const ownRows = rows.filter((row) => !boxKeys.some((key) => isNamed(row, key)));
  const wish = input.provider === 'custom' ? undefined : input.provider;
  const name =
    wish && !(isOwn && !wish.startsWith('custom:'))
      ? providerNameKey(wish)
      : (nameWithKey(ownRows, input, profile) ??
        nameForServer(input.baseUrl, { profiles, taken: boxKeys, profile: profileKey(profile), wish }));
  if (!name) throw refusedChange('providerNameMissing');
  const named = rows.filter((row) => isNamed(row, name));
  if (named.length > 1 || isTaken(name, config.get('providers'), boxKeys)) {
    throw refusedChange('providerNameTaken');
  }

  const baseUrl = normalizeModelBaseUrl(input.baseUrl);
  const old = named[0];
  if (old && normalizeModelBaseUrl(old.base_url) !== baseUrl) throw refusedChange('providerElsewhere');

  const saved = old && input.key === undefined ? keyInUse(old, name, input.baseUrl, profile) : undefined;
  const keyEnv = saved ?? personalEnvKeyForUrl(name, input.baseUrl);
  const { api_key: clearKey, ...kept } = old ?? {};
  const row = {
    ...kept,
    ...(clearKey !== undefined && input.key === undefined && { api_key: clearKey }),
    name,
    base_url: baseUrl,
    model: kept.model || model,
    key_env: keyEnv,
    ...(input.apiMode && { api_mode: input.apiMode }),
    models: withModel(kept.models, model),
  };
  const index = old ? rows.indexOf(old) : rows.length;
  const content = inYamlFile(configFile, () => {
    config.set(['custom_providers', index], row);
    return config.text();
  });
  const ownKeyOnly = isOwn && (!saved || clearKey === NO_KEY);
  return { configFile, before, content, provider: `custom:${name}`, keyEnv, ownKeyOnly };
}

/** The variable with which a saved server goes on; nothing for one that can't be used for want of a key. */
function keyInUse(
  row: Readonly<Record<string, unknown>>,
  name: string,
  baseUrl: string,
  profile: string | null | undefined,
): string | undefined {
  const variable =
    typeof row.key_env === 'string' && row.key_env
      ? personalCredentialSlot(row.key_env)
      : (row.api_key ? personalEnvKeyForUrl : envKeyForCustomProvider)(name, baseUrl);
  const needsNone = row.api_key || isLocalBaseUrl(baseUrl) || !isOwnServer(baseUrl);
  return needsNone || mayHaveValue(variable, profile) ? variable : undefined;
}

/** A locked vault tells nothing. */
const mayHaveValue = (variable: string, profile: string | null | undefined) =>
  Boolean(getSecret(variable, profile)) || !certainSecretMap(profile);

/** What the user calls a server that has its key, whatever its host: another model there needs none of its own. */
function nameWithKey(
  rows: readonly unknown[],
  { provider, baseUrl, key }: PersonalProvider,
  profile: string | null | undefined,
): string | undefined {
  if (key !== undefined || provider.startsWith('custom:')) return undefined;
  const hasKey = ({ api_key: written, key_env: variable }: Readonly<Record<string, unknown>>) =>
    written ? written !== NO_KEY : typeof variable === 'string' && mayHaveValue(variable, profile);
  const { name } = rows.filter((row) => isAt(row, baseUrl)).find(hasKey) ?? {};
  return typeof name === 'string' ? providerNameKey(name) : undefined;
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
  if (!URL.canParse(text)) return false;
  const { protocol, username, password } = new URL(text);
  return ['http:', 'https:'].includes(protocol) && !username && !password;
}
