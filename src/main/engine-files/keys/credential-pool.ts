import { randomBytes } from 'node:crypto';
import type { CredentialPoolEntry } from '../../../shared/models/model-change.ts';
import { canonicalProviderBaseUrl, namedAddress } from '../../../shared/models/providers.ts';
import { isRecord } from '../../../shared/record.ts';
import { changeSharedFile, parseJsonObject } from '../../shared-files/index.ts';
import { type AuthFile, authFilePath, readAuthFile } from './auth-file.ts';

/** The keys that the engine takes in turn, by provider. */
export const getCredentialPool = (profile: string) => credentialPoolOf(readAuthFile(profile));

export function credentialPoolOf({ credentialPool }: AuthFile): Record<string, CredentialPoolEntry[]> {
  return Object.fromEntries(Object.entries(credentialPool).map(([provider, entries]) => [provider, [...entries]]));
}

export function setCredentialPool(provider: string, entries: readonly CredentialPoolEntry[], profile: string): void {
  changeSharedFile(authFilePath(profile), (text) => withPoolEntries(text, provider, entries));
}

/** Adds a key that the user typed, behind the provider's others. Answers the provider's list. */
export function addCredentialPoolEntry(
  provider: string,
  apiKey: string,
  label: string,
  profile: string,
): CredentialPoolEntry[] {
  changeSharedFile(authFilePath(profile), (text) => withPoolKey(text, provider, apiKey, label));
  return getCredentialPool(profile)[provider] ?? [];
}

/** The text of `auth.json` with another list for the provider. */
export function withPoolEntries(text: string | undefined, provider: string, entries: readonly CredentialPoolEntry[]) {
  if (!Array.isArray(entries) || !entries.every(isRecord)) throw new Error('credential-pool-invalid');
  return withPool(text, provider, () => [...entries]);
}

export function withPoolKey(text: string | undefined, provider: string, apiKey: string, label: string): string {
  if (!apiKey.trim()) throw new Error('credential-pool-invalid');
  return withPool(text, provider, (entries) => [
    ...entries,
    {
      id: randomBytes(4).toString('hex'),
      label: label?.trim() ?? '',
      auth_type: 'api_key',
      priority: Math.max(-1, ...entries.map((entry) => Number(entry?.priority) || 0)) + 1,
      source: 'manual',
      access_token: apiKey.trim(),
      base_url: canonicalProviderBaseUrl(provider) ?? namedAddress(provider) ?? '',
    },
  ]);
}

/** The engine keeps its sign-ins in the same file: one list changes, and a file that can't be read stays as it is. */
function withPool(
  text: string | undefined,
  provider: string,
  change: (entries: CredentialPoolEntry[]) => CredentialPoolEntry[],
): string {
  if (!provider.trim()) throw new Error('credential-pool-invalid');
  const file = text?.trim() ? parseJsonObject(text) : {};
  const pool = file?.credential_pool ?? {};
  if (!file || !isRecord(pool)) throw new Error('auth-file-unreadable');
  const present = pool[provider];
  const entries = change(Array.isArray(present) ? present : []);
  return `${JSON.stringify({ ...file, credential_pool: { ...pool, [provider]: entries } }, null, 2)}\n`;
}
