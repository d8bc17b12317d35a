import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

/** First byte of every sealed text, for the day another form is needed. */
const FORM = 1;
const NONCE = 12;
const TAG = 16;

export function seal(key: Uint8Array, text: string): Uint8Array {
  const nonce = randomBytes(NONCE);
  const cipher = createCipheriv('aes-256-gcm', key, nonce);
  const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  return Buffer.concat([Buffer.of(FORM), nonce, cipher.getAuthTag(), body]);
}

/** Throws for bytes of another key, or changed ones. */
export function unseal(key: Uint8Array, sealed: Uint8Array): string {
  if (sealed[0] !== FORM || sealed.length < 1 + NONCE + TAG) throw new Error('Not sealed by this application');
  const nonce = sealed.subarray(1, 1 + NONCE);
  const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG });
  decipher.setAuthTag(sealed.subarray(1 + NONCE, 1 + NONCE + TAG));
  return Buffer.concat([decipher.update(sealed.subarray(1 + NONCE + TAG)), decipher.final()]).toString('utf8');
}
