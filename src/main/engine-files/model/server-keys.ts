/** Which key a server of the user's own gets in a profile. */
import type { RoutedServer } from '../../../shared/models/model-change.ts';
import { isSameHost } from '../../../shared/models/model-route.ts';
import {
  envKeyForCustomProvider,
  isLocalBaseUrl,
  personalEnvKeyForUrl,
  providerNameKey,
} from '../../../shared/models/provider-keys.ts';
import { managedProviderKeys } from '../../box-manifest/index.ts';
import { isMapping, type YamlSession } from '../../shared-files/index.ts';
import { certainSecretMap } from '../keys/command-secrets.ts';
import { getSecret } from '../keys/secrets.ts';
import { isAt, isNamed, type ProviderRow, providerRows } from './server-names.ts';

/** With this as its key the engine looks for no other. Without any it would try the general ones. */
export const NO_KEY = 'no-key-required';

/** A locked vault tells nothing. */
export const mayHaveValue = (variable: string, profile?: string | null): boolean =>
  Boolean(getSecret(variable, profile)) || !certainSecretMap(profile);

/**
 * What a server has for a key while nobody types one: the row of its provider, else another one under which it has a
 * key, else that of the address from which a route moves there, if that is on the same host, or its server moves.
 */
export function rowWithKeyFor(
  { provider, baseUrl, formerUrl, movesServer }: RoutedServer,
  config: unknown,
  profile?: string | null,
): ProviderRow | undefined {
  const { model, ...rest } = isMapping(config) ? config : {};
  const ofBox = managedProviderKeys(profile);
  const rows = providerRows(rest).filter((row) => !ofBox.some((name) => isNamed(row, name)));
  // One without either was written by hand, for the general keys.
  const hasKey = ({ api_key: written, key_env: variable }: ProviderRow) =>
    written ? written !== NO_KEY : typeof variable !== 'string' || !variable || mayHaveValue(variable, profile);
  const keyedAt = (address: string, all: readonly unknown[]) => all.filter((row) => isAt(row, address)).find(hasKey);
  const all = [...rows.filter((row) => isNamed(row, providerNameKey(provider))), ...rows];
  const known = keyedAt(baseUrl, all);
  if (known || !formerUrl) return known;
  // The default's key may stand beside it, and would stay behind.
  const former = keyedAt(formerUrl, isMapping(model) && model.api_key ? [...all, model] : all);
  if (isSameHost(formerUrl, baseUrl)) return former;
  // The general keys were never given for this server.
  const hasItsOwn = former?.api_key || former?.key_env;
  return movesServer && hasItsOwn && isPrivateMove(formerUrl, baseUrl) ? former : undefined;
}

const isPrivateMove = (from: string, to: string) =>
  isLocalBaseUrl(from) && isLocalBaseUrl(to) && (/^https:/i.test(to) || !/^https:/i.test(from));

/** A key beside the default goes with it. Its server may be chosen again, and nobody else may have a copy. */
export function keepKeyWithServer(config: YamlSession): void {
  const model = config.get('model');
  const rows = config.get('custom_providers');
  if (!isMapping(model) || !model.api_key || !Array.isArray(rows)) return;
  const index = rows.findIndex(
    (row) => isNamed(row, providerNameKey(String(model.provider))) && isAt(row, String(model.base_url)),
  );
  const row = rows[index];
  // The whole list, for this or its row may be an alias of something that stands elsewhere.
  if (row && !row.api_key && !row.key_env)
    config.set(['custom_providers'], rows.with(index, { ...row, api_key: model.api_key }));
}

/** Where the key is kept that a server gets whose row names none. Without one there, the engine tries the general ones. */
export function sharedVariable(name: string, baseUrl: string, profile?: string | null): { key_env?: string } {
  const variable = envKeyForCustomProvider(name, baseUrl);
  return mayHaveValue(variable, profile) ? { key_env: variable } : {};
}

/** Where a typed key is kept. A server that moved within its host may still use the variable of its former name. */
export function variableForKey(name: string, baseUrl: string, others: readonly unknown[]): string {
  const taken = others.map((row) => (row as ProviderRow | null)?.key_env);
  const variables = [name, ...others.map((_, index) => `${name}-${index + 2}`)].map((it) =>
    personalEnvKeyForUrl(it, baseUrl),
  );
  return variables.find((it) => !taken.includes(it)) ?? personalEnvKeyForUrl(name, baseUrl);
}
