import { randomBytes } from 'node:crypto';
import type { CredentialPoolEntry } from '../../../shared/models/model-change.ts';
import { canonicalProviderBaseUrl } from '../../../shared/models/providers.ts';
import { isRecord } from '../../../shared/record.ts';
import { parseJsonObject } from '../writing/json-file.ts';
import { changeSharedFile } from '../writing/shared-file.ts';
import { authFilePath, readAuthFile } from './auth-file.ts';

/** The keys that the engine takes in turn, by provider. */
export function getCredentialPool(profile: string): Record<string, CredentialPoolEntry[]> {
  const lists = Object.entries(readAuthFile(profile).credentialPool);
  return Object.fromEntries(lists.map(([provider, entries]) => [provider, [...entries]]));
}

export function setCredentialPool(provider: string, entries: readonly CredentialPoolEntry[], profile: string): void {
  if (!Array.isArray(entries) || !entries.every(isRecord)) throw new Error('credential-pool-invalid');
  changePool(provider, profile, () => [...entries]);
}

/** Adds a key that the user typed, behind the provider's others. Answers the provider's list. */
export function addCredentialPoolEntry(
  provider: string,
  apiKey: string,
  label: string,
  profile: string,
): CredentialPoolEntry[] {
  if (!apiKey.trim()) throw new Error('credential-pool-invalid');
  const id = randomBytes(4).toString('hex');
  changePool(provider, profile, (entries) => [
    ...entries,
    {
      id,
      label: label?.trim() ?? '',
      auth_type: 'api_key',
      priority: Math.max(-1, ...entries.map((entry) => Number(entry?.priority) || 0)) + 1,
      source: 'manual',
      access_token: apiKey.trim(),
      base_url: canonicalProviderBaseUrl(provider) ?? '',
    },
  ]);
  return getCredentialPool(profile)[provider] ?? [];
}

/** The engine keeps its sign-ins in the same file: one list changes, and a file that can't be read stays as it is. */
function changePool(
  provider: string,
  profile: string,
  change: (entries: CredentialPoolEntry[]) => CredentialPoolEntry[],
): void {
  if (!provider.trim()) throw new Error('credential-pool-invalid');
  changeSharedFile(authFilePath(profile), (text) => {
    const file = text?.trim() ? parseJsonObject(text) : {};
    const pool = file?.credential_pool ?? {};
    if (!file || !isRecord(pool)) throw new Error('auth-file-unreadable');
    const present = pool[provider];
    const entries = change(Array.isArray(present) ? present : []);
    return `${JSON.stringify({ ...file, credential_pool: { ...pool, [provider]: entries } }, null, 2)}\n`;
  });
}
