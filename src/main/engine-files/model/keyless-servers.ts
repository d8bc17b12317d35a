import type { RoutedServer } from '../../../shared/models/model-change.ts';
import { isSameEndpoint, type ModelRoute, normalizeModelBaseUrl } from '../../../shared/models/model-route.ts';
import { isOneServersKey, isOwnServer, providerNameKey } from '../../../shared/models/provider-keys.ts';
import { isMapping } from '../../shared-files/index.ts';
import { editConfig, readConfigDocument } from '../settings/config-file.ts';
import { isPlainHttpUrl, withModel } from './personal-binding.ts';
import { NO_KEY, rowWithKeyFor, sharedVariable, variableForKey } from './server-keys.ts';
import { hasOwnKey, isAt, isNamed, type ProviderRow, providerRows } from './server-names.ts';

/** A server that may get no key but one that was given for it. */
export interface KeylessServer extends Pick<RoutedServer, 'formerUrl' | 'movesServer'> {
  /** The NAME of its provider, "custom:NAME". */
  name: string;
  baseUrl: string;
  model: string;
  /** Where its key is kept, if not under its name. */
  keyEnv?: string;
}

/**
 * Gives each server its provider in the profile, and keeps the general keys from those without one of their own. True
 * when something had to be written. For a profile whose `secrets.command` has run: a key may come from there.
 */
export function bindKeylessServers(servers: readonly KeylessServer[], profile: string): boolean {
  if (servers.length === 0) return false;
  return editConfig(
    profile,
    (config) => {
      for (const server of servers) {
        const { name, baseUrl, model, formerUrl } = server;
        const document = config.get([]);
        const rows = isMapping(document) ? providerRows(document) : [];
        const index = rows.findIndex((row) => isNamed(row, name));
        const keyEnv = server.keyEnv ?? variableForKey(name, baseUrl, rows.toSpliced(index, index < 0 ? 0 : 1));
        const present = index < 0 ? undefined : (rows[index] as ProviderRow);
        if (present && !isAt(present, baseUrl)) continue;
        const mayTakeOver = !present || (formerUrl && present.api_key === NO_KEY);
        const source = (mayTakeOver && rowWithKeyFor({ ...server, provider: name }, document, profile)) || present;
        const { api_key: key, key_env: variable } = source ?? { key_env: keyEnv };
        if (present && !key && !variable) continue; // Written by hand, for the general keys.
        const { api_key: _, ...row } = present ?? { name, base_url: normalizeModelBaseUrl(baseUrl), model };
        const next: Record<string, unknown> = { ...row, models: withModel(present?.models, model) };
        if (key && key !== NO_KEY) next.api_key = key;
        else if (!key && !variable) Object.assign(next, sharedVariable(name, baseUrl, profile));
        else {
          next.key_env = variable || keyEnv;
          if (!hasOwnKey(next, profile)) next.api_key = NO_KEY;
        }
        config.set(['custom_providers', present ? index : rows.length], next);
      }
    },
    { create: true },
  );
}

type Server = Omit<ModelRoute, 'model'>;

function rowOf(provider: string, profile?: string) {
  const row = providerRows(readConfigDocument(profile)).find((it) => isNamed(it, providerNameKey(provider)));
  return provider.startsWith('custom:') && isMapping(row) ? row : undefined;
}

function boundRow({ provider, baseUrl }: Server, profile?: string) {
  const row = rowOf(provider, profile);
  return isAt(row, baseUrl) ? row : undefined;
}

/** Where the profile has the route's provider. Its key is for that server, wherever another profile has one of this name. */
export function addressInProfile({ provider, baseUrl }: Server, profile?: string): string {
  const address = String(rowOf(provider, profile)?.base_url);
  return baseUrl && isPlainHttpUrl(address) && !isSameEndpoint(address, baseUrl) ? address : baseUrl;
}

/** Whether the profile has bound this route's server so that it gets no key but its own. */
export function getsOwnKeyOnly(server: Server, profile?: string): boolean {
  const row = boundRow(server, profile);
  if (!row) return false;
  return row.api_key === NO_KEY || (isOneServersKey(row.key_env) && hasOwnKey(row, profile));
}

/** Whether the profile names a key for this route's server, which is none of a known vendor's. */
export function isGivenKey(server: Server, profile?: string): boolean {
  const row = boundRow(server, profile);
  return isOwnServer(server.baseUrl) && Boolean(row?.api_key || row?.key_env);
}
