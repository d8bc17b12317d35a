import { providerNameKey } from '../../../shared/models/provider-keys.ts';
import { isMapping, type YamlPath } from '../../shared-files/index.ts';
import { contextLookupEndpoint } from './context-endpoint.ts';

/** One provider that the user set up in `config.yaml`, in either of the two places that the engine reads. */
export interface ProviderAccount {
  key: string;
  path: YamlPath;
  fields: Record<string, unknown>;
  endpoint: string;
}

/** The named `custom_providers` entries first, then the enabled `providers`. */
export function providerAccounts(config: Readonly<Record<string, unknown>>): ProviderAccount[] {
  const listed = config.custom_providers ?? [];
  if (!Array.isArray(listed)) return [];
  const keyed = isMapping(config.providers) ? Object.entries(config.providers) : [];
  return [
    ...listed.flatMap((fields, index) =>
      isMapping(fields) && typeof fields.name === 'string'
        ? [account(fields.name, ['custom_providers', index], fields)]
        : [],
    ),
    ...keyed.flatMap(([key, fields]) =>
      isMapping(fields) && isEnabled(fields.enabled) ? [account(key, ['providers', key], fields)] : [],
    ),
  ];
}

function account(key: string, path: YamlPath, fields: Record<string, unknown>): ProviderAccount {
  return { key, path, fields, endpoint: contextLookupEndpoint(fields.base_url || fields.url || fields.api) };
}

export function isEnabled(value: unknown): boolean {
  if (value === undefined) return true;
  if (typeof value === 'string') return !['false', '0', 'no', 'off'].includes(value.trim().toLowerCase());
  return isMapping(value) ? Object.keys(value).length > 0 : Boolean(value);
}

/** Whether a route's provider means this account, by its key or by its name. */
export function routeNamesProvider(provider: string, { key, fields }: ProviderAccount): boolean {
  const asked = provider.trim().toLowerCase();
  if (asked === 'custom') return false;
  return [key, fields.name].some((name) => {
    if (typeof name !== 'string' || !name.trim()) return false;
    const slug = providerNameKey(name);
    return [name.trim().toLowerCase(), slug, `custom:${slug}`].includes(asked);
  });
}
