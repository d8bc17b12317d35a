import { isSameEndpoint, type ModelRoute, normalizeModelBaseUrl } from '../../../shared/models/model-route.ts';
import { customProviderEnvKey, isOwnServer, providerNameKey } from '../../../shared/models/provider-keys.ts';
import { isMapping } from '../../shared-files/index.ts';
import { editConfig, readConfigDocument } from '../settings/config-file.ts';
import { isPlainHttpUrl, NO_KEY, withModel } from './personal-binding.ts';
import { hasOwnKey, isAt, isNamed, providerRows } from './server-names.ts';

/** A server that may get no key but one that was given for it. */
export interface KeylessServer {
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
      for (const { name, baseUrl, model, keyEnv } of servers) {
        const document = config.get([]);
        const rows = isMapping(document) ? providerRows(document) : [];
        const index = rows.findIndex((row) => isNamed(row, name));
        const { api_key: key, ...row } = (rows[index] ?? {
          name,
          base_url: normalizeModelBaseUrl(baseUrl),
          model,
        }) as Record<string, unknown>;
        if (!isAt(row, baseUrl)) continue;
        if (index >= 0 && !key && !row.key_env) continue; // Written by hand, for the general keys.
        const next: Record<string, unknown> = { ...row, models: withModel(row.models, model) };
        if (key && key !== NO_KEY) next.api_key = key;
        else {
          next.key_env = row.key_env || keyEnv || customProviderEnvKey(name);
          if (!hasOwnKey(next, profile)) next.api_key = NO_KEY;
        }
        config.set(['custom_providers', index < 0 ? rows.length : index], next);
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
  return row.api_key === NO_KEY || (row.key_env === customProviderEnvKey(server.provider) && hasOwnKey(row, profile));
}

/** Whether the profile names a key for this route's server, which is none of a known vendor's. */
export function isGivenKey(server: Server, profile?: string): boolean {
  const row = boundRow(server, profile);
  return isOwnServer(server.baseUrl) && Boolean(row?.api_key || row?.key_env);
}
