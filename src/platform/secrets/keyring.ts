import { randomBytes } from 'node:crypto';

const ANSWERS_WITHIN_MS = 120_000;

/**
 * The application's key in the user's keyring, made at the first start. Fails without a keyring, and when the user
 * refuses to unlock it: a new key then would make every stored secret unreadable.
 */
export async function keyFromKeyring(): Promise<Uint8Array> {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  // Named, because the package's own choice on Linux may be a store that is empty after the next start of the machine.
  const entry = new AsyncEntry('quorvel', 'storage key', { linux: { store: 'secret-service' } });
  const read = () => entry.getSecret(AbortSignal.timeout(ANSWERS_WITHIN_MS));
  const known = await read();
  if (known) return Uint8Array.from(known);
  await entry.setSecret(randomBytes(32));
  const kept = await read(); // read back: another instance may have made its key at the same moment
  if (!kept) throw new Error('The keyring did not keep the key');
  return Uint8Array.from(kept);
}
