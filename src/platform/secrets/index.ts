import type { Secrets } from '../types.ts';
import { seal, unseal } from './seal.ts';

export { keyFromKeyring } from './keyring.ts';

interface OpenableSecrets extends Secrets {
  /** Never fails: without a key the storage stays unavailable. */
  open(): Promise<void>;
}

/** Seals texts with one key that is read once, so that sealing needs no waiting later. */
export function createSecrets(readKey: () => Promise<Uint8Array>): OpenableSecrets {
  let key: Uint8Array | undefined;
  function theKey(): Uint8Array {
    if (!key) throw new Error('Secure storage is unavailable');
    return key;
  }
  return {
    async open() {
      try {
        key = await readKey();
      } catch (error) {
        console.warn('[platform] Secure storage is unavailable:', (error as Error).message);
      }
    },
    available: () => key !== undefined,
    encrypt: (text) => seal(theKey(), text),
    decrypt: (bytes) => unseal(theKey(), bytes),
  };
}
