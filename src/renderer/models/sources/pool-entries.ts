import type { CredentialPoolEntry } from '../../../shared/models/model-change.ts';

/** Below this, twelve characters in the clear would be more than half of the secret. */
const SHORTEST_HINTED = 24;

export const secretOf = (entry: CredentialPoolEntry) => entry.access_token || entry.api_key || entry.key || '';

/** Enough to tell long secrets apart; of a short one, not even its length. */
export function maskedSecret(secret: string): string {
  return secret.length < SHORTEST_HINTED ? '••••••••' : `${secret.slice(0, 8)}...${secret.slice(-4)}`;
}

/** Reads the list anew: the engine renews tokens in it, which the page's copy would put back. */
export async function removePoolEntry(provider: string, entry: CredentialPoolEntry, profile: string): Promise<void> {
  const entries = (await window.ostrelAPI.getCredentialPool(profile))[provider] ?? [];
  const index = entries.findIndex((it) =>
    entry.id ? it.id === entry.id : secretOf(it) === secretOf(entry) && it.label === entry.label,
  );
  if (index >= 0) await window.ostrelAPI.setCredentialPool(provider, entries.toSpliced(index, 1), profile);
}
