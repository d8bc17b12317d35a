import { isSameEndpoint } from '../../../shared/models/model-route.ts';
import { customProviderEnvKey, providerNameKey } from '../../../shared/models/provider-keys.ts';
import { isMapping } from '../../shared-files/index.ts';
import { getSecret } from '../keys/secrets.ts';
import { readConfigDocument } from '../settings/config-file.ts';

/** An entry of `custom_providers`. */
export type ProviderRow = Readonly<Record<string, unknown>>;

/** The `custom_providers` of a `config.yaml`, with whatever stands there in a provider's place. */
export function providerRows({ custom_providers: rows }: Readonly<Record<string, unknown>>): unknown[] {
  return Array.isArray(rows) ? rows : [];
}

export const isNamed = (row: unknown, name: string): row is ProviderRow =>
  isMapping(row) && typeof row.name === 'string' && providerNameKey(row.name) === name;

export const isAt = (row: unknown, baseUrl: string): row is ProviderRow =>
  isMapping(row) && isSameEndpoint(row.base_url, baseUrl);

/** Whether the engine finds a key that was given for this server alone. Else it would send a general one. */
export const hasOwnKey = ({ api_key: key, key_env: variable }: ProviderRow, profile?: string | null): boolean =>
  Boolean(key || (typeof variable === 'string' && getSecret(variable, profile)));

interface KnownNames {
  /** All profiles share the saved models, so a name has to mean the same server in each. */
  profiles: readonly string[];
  /** Providers that stand elsewhere. */
  taken: readonly string[];
  /** Whose own name for the server counts, if there is one. */
  profile?: string;
  /** What it is called if nobody else is. */
  wish?: string;
}

/** What a server is called: by its host, then with the port, and after that with a number. */
export function nameForServer(baseUrl: string, { profiles, taken, profile, wish }: KnownNames): string {
  const configs = profiles.map((it) => ({ profile: it, config: readConfigDocument(it) }));
  const rows = configs.flatMap((it) => providerRows(it.config).map((row) => ({ row, profile: it.profile })));
  const others = configs.flatMap(({ config: { providers } }) =>
    isMapping(providers)
      ? Object.entries(providers).flatMap(([key, fields]) => [key, isMapping(fields) && fields.name])
      : [],
  );
  const { hostname, port, protocol } = new URL(baseUrl);
  const withPort = `${hostname}-${port || (protocol === 'https:' ? 443 : 80)}`;
  const numbers = [...rows, ...others, ...taken].map((_, index) => `${withPort}-${index + 2}`);
  const names = [wish ?? hostname, hostname, withPort, ...numbers].map(providerNameKey);

  const own = names.find((name) =>
    rows.some((it) => it.profile === profile && isNamed(it.row, name) && isAt(it.row, baseUrl)),
  );
  const isItsRow = ({ row, profile: owner }: (typeof rows)[number]) => isAt(row, baseUrl) && hasOwnKey(row, owner);
  /** What other profiles call it, unless the name means another server in one of them, or the general keys. */
  const isShared = (name: string) => {
    const named = rows.filter(({ row }) => isNamed(row, name));
    return named.length > 0 && named.every(isItsRow);
  };
  // Two names can lead to one variable, and the key there is one server's only.
  const variablesOf = (row: unknown) =>
    isMapping(row) ? [row.key_env, typeof row.name === 'string' && customProviderEnvKey(row.name)] : [];
  const isFree = (name: string) =>
    rows.every((it) => !variablesOf(it.row).includes(customProviderEnvKey(name)) || isItsRow(it));
  const mayBeUsed = names.filter((name) =>
    [...others, ...taken].every((other) => typeof other !== 'string' || providerNameKey(other) !== name),
  );
  const name = own ?? mayBeUsed.find(isShared) ?? mayBeUsed.find(isFree);
  if (!name) throw new Error('provider-name-taken');
  return name;
}
