import { isSameEndpoint, normalizeModelBaseUrl } from '../../../shared/models/model-route.ts';
import { isMapping } from '../../shared-files/index.ts';
import { addCommandSecrets } from '../keys/secrets.ts';
import { editConfig, readConfigDocument } from '../settings/config-file.ts';
import { readEnv } from '../settings/env-file.ts';
import { isNamed, NO_KEY, namesForServer, withModel } from './personal-binding.ts';

/** A server that may get no key but one that was typed for it. */
export interface KeylessServer {
  /** The NAME of its provider, "custom:NAME". */
  name: string;
  baseUrl: string;
  model: string;
}

const providersOf = (config: unknown): unknown[] => {
  const rows = isMapping(config) ? config.custom_providers : undefined;
  return Array.isArray(rows) ? rows : [];
};

const isAt = (row: unknown, baseUrl: string) => isMapping(row) && isSameEndpoint(row.base_url, baseUrl);

/** A name that means this server, or nothing yet, in each of the profiles: they all share the saved models. */
export function nameForKeylessServer(baseUrl: string, profiles: readonly string[], taken: readonly string[]): string {
  const configs = profiles.map((profile) => readConfigDocument(profile));
  const rows = configs.flatMap(providersOf);
  const others = configs.flatMap(({ providers }) => (isMapping(providers) ? Object.keys(providers) : []));
  const isFree = (name: string) =>
    rows.every((row) => !isNamed(row, name) || isAt(row, baseUrl)) &&
    ![...others, ...taken].some((other) => isNamed({ name: other }, name));
  const name = namesForServer(baseUrl, rows.length + others.length + taken.length).find(isFree);
  if (!name) throw new Error('provider-name-taken');
  return name;
}

/**
 * Gives each server its provider in the profile, and keeps the general keys from those without one of their own. True
 * when something had to be written. For a profile whose `secrets.command` has run: a key may come from there.
 */
export function bindKeylessServers(servers: readonly KeylessServer[], profile: string): boolean {
  if (servers.length === 0) return false;
  const env: NodeJS.ProcessEnv = { ...process.env, ...readEnv(profile) };
  addCommandSecrets(env, profile);
  return editConfig(
    profile,
    (config) => {
      for (const { name, baseUrl, model } of servers) {
        const rows = providersOf(config.get([]));
        const index = rows.findIndex((row) => isNamed(row, name));
        const { api_key: key, ...row } = isMapping(rows[index])
          ? rows[index]
          : { name, base_url: normalizeModelBaseUrl(baseUrl), model };
        if (!isAt(row, baseUrl)) continue;
        const hasOwnKey = typeof row.key_env === 'string' && Boolean(env[row.key_env]?.trim());
        const written = key === NO_KEY ? undefined : key;
        const api_key = written || (hasOwnKey ? undefined : NO_KEY);
        const next = { ...row, ...(api_key !== undefined && { api_key }), models: withModel(row.models, model) };
        config.set(['custom_providers', index < 0 ? rows.length : index], next);
      }
    },
    { create: true },
  );
}
