import { fieldsOf, isRecord } from '../../../shared/record.ts';
import { getActiveProfileNameSync, profilePaths } from '../../profile-paths/index.ts';
import { createCachedReader, parseJsonObject } from '../../shared-files/index.ts';

/** One credential that the engine may use for a provider, as the profile's `auth.json` keeps it. */
interface PoolCredential {
  id: string;
  label: string;
  auth_type: string;
  priority: number;
  source: string;
  access_token?: string;
  base_url?: string;
}

export interface AuthFile {
  /** What a sign-in left for each provider. */
  providers: Readonly<Record<string, unknown>>;
  credentialPool: Readonly<Record<string, readonly PoolCredential[]>>;
}

export function parseAuthFile(text: string | undefined): AuthFile {
  const { providers, credential_pool } = parseJsonObject(text) ?? {};
  return {
    providers: fieldsOf(providers),
    credentialPool: isRecord(credential_pool) ? onlyLists(credential_pool) : {},
  };
}

const read = createCachedReader(parseAuthFile);

export function authFilePath(profile: string = getActiveProfileNameSync()): string {
  return profilePaths(profile).authFile;
}

/** What the engine's sign-ins left for the profile; empty when there is no file or none that can be read. */
export function readAuthFile(profile?: string): AuthFile {
  return read(authFilePath(profile));
}

/** Whether the profile can reach the provider without a key in its `.env`, through a sign-in or a pooled credential. */
export function hasOAuthCredentials(provider: string, profile?: string): boolean {
  const { providers, credentialPool } = readAuthFile(profile);
  const signIn = providers[provider];
  return (isRecord(signIn) && Object.keys(signIn).length > 0) || (credentialPool[provider]?.length ?? 0) > 0;
}

function onlyLists(pool: Record<string, unknown>): Record<string, PoolCredential[]> {
  const lists = Object.entries(pool).filter((entry): entry is [string, unknown[]] => Array.isArray(entry[1]));
  return Object.fromEntries(lists.map(([provider, entries]) => [provider, entries.filter(isCredential)]));
}

function isCredential(entry: unknown): entry is PoolCredential {
  return isRecord(entry);
}
