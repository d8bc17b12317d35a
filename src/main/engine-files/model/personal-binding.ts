import type { PersonalProvider } from '../../../shared/models/model-change.ts';
import { isSameEndpoint, normalizeModelBaseUrl } from '../../../shared/models/model-route.ts';
import {
  customProviderEnvKey,
  personalCredentialSlot,
  personalEnvKeyForUrl,
  providerNameKey,
} from '../../../shared/models/provider-keys.ts';
import { profilePaths } from '../../profile-paths/index.ts';
import {
  type FileImage,
  inYamlFile,
  isMapping,
  openYaml,
  refusedChange,
  settledBytes,
  sharedText,
} from '../../shared-files/index.ts';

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
}

/** Plans the `custom_providers` row of a provider of the user's own. Throws what the user is to read. */
export function planPersonalBinding(
  input: PersonalProvider,
  profile: string | null | undefined,
  boxKeys: readonly string[],
): PersonalBindingPlan {
  const { configFile } = profilePaths(profile);
  const model = input.model.trim();
  if (!model || !isPlainHttpUrl(input.baseUrl)) throw refusedChange('bindingIncomplete');

  const before = settledBytes(configFile);
  const config = inYamlFile(configFile, () => openYaml(before ? sharedText(before, configFile) : ''));
  const rows = config.get('custom_providers') ?? [];
  if (!Array.isArray(rows)) throw refusedChange('providersNoList');

  const name = input.provider === 'custom' ? nameOfServer(input.baseUrl, rows) : providerNameKey(input.provider);
  if (!name) throw refusedChange('providerNameMissing');
  const named = rows.filter((row) => isNamed(row, name));
  if (named.length > 1 || isTaken(name, config.get('providers'), boxKeys)) {
    throw refusedChange('providerNameTaken');
  }

  const baseUrl = normalizeModelBaseUrl(input.baseUrl);
  const old = named[0];
  if (old && normalizeModelBaseUrl(old.base_url) !== baseUrl) throw refusedChange('providerElsewhere');

  const keepsSlot = !input.key && typeof old?.key_env === 'string' && old.key_env !== '';
  const keyEnv = keepsSlot
    ? personalCredentialSlot(String(old.key_env))
    : old && isKeptApart(old, name)
      ? customProviderEnvKey(name)
      : personalEnvKeyForUrl(name, input.baseUrl);
  const { api_key: clearKey, ...kept } = old ?? {};
  // It goes without a key, and the variable that its address suggests may hold another server's.
  const isKeyless = clearKey === NO_KEY && !input.key;
  const row = {
    ...kept,
    ...(clearKey !== undefined && !input.key && { api_key: clearKey }),
    name,
    base_url: baseUrl,
    model: kept.model || model,
    ...(!isKeyless && { key_env: keyEnv }),
    ...(input.apiMode && { api_mode: input.apiMode }),
    models: withModel(kept.models, model),
  };
  const index = old ? rows.indexOf(old) : rows.length;
  const content = inYamlFile(configFile, () => {
    config.set(['custom_providers', index], row);
    return config.text();
  });
  return { configFile, before, content, provider: `custom:${name}`, keyEnv };
}

/** A key typed for such a server must not replace the one that another service has under the host's name. */
const isKeptApart = (row: Readonly<Record<string, unknown>>, name: string) =>
  row.api_key === NO_KEY || row.key_env === customProviderEnvKey(name);

/** What a server may be called: by its host, then with the port, and after that with a number up to `others` more. */
export function namesForServer(baseUrl: string, others: number): string[] {
  const { hostname, port, protocol } = new URL(baseUrl);
  const host = providerNameKey(hostname);
  const withPort = `${host}-${port || (protocol === 'https:' ? 443 : 80)}`;
  return [host, withPort, ...Array.from({ length: others }, (_, index) => `${withPort}-${index + 2}`)];
}

/** The first name that is this server's already, or nobody's. */
function nameOfServer(baseUrl: string, rows: readonly unknown[]): string {
  const names = namesForServer(baseUrl, rows.length);
  const here = rows.filter((row) => isMapping(row) && isSameEndpoint(row.base_url, baseUrl));
  const isIn = (some: readonly unknown[], name: string) => some.some((row) => isNamed(row, name));
  return names.find((name) => isIn(here, name)) ?? names.find((name) => !isIn(rows, name)) ?? names[0] ?? '';
}

export function isNamed(row: unknown, name: string): boolean {
  return isMapping(row) && typeof row.name === 'string' && providerNameKey(row.name) === name;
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
