import { idsOfSameService } from './providers.ts';

/** A provider that the managed relay serves; each has one credential slot. */
export type ManagedSlot = 'deepseek' | 'zai';

/** What a managed engine process is given. Stored routes and proofs name it: another id or version is not managed. */
export const MANAGED_CAPABILITY_SET = {
  id: 'quorvel-managed-deepseek-zai',
  version: 1,
  slots: ['deepseek', 'zai'],
} as const;

const ZAI_SPELLINGS = ['zhipu', 'zai'].flatMap(idsOfSameService);

/** The slot of a provider that somebody named. */
export function explicitManagedProviderSlot(provider = ''): ManagedSlot | undefined {
  const name = provider.trim().toLowerCase();
  if (name === 'deepseek') return 'deepseek';
  return ZAI_SPELLINGS.includes(name) ? 'zai' : undefined;
}

/** The same, but a fresh configuration, which names no provider, means DeepSeek. */
export function managedProviderSlot(provider = ''): ManagedSlot | undefined {
  return ['', 'auto'].includes(provider.trim().toLowerCase()) ? 'deepseek' : explicitManagedProviderSlot(provider);
}
