/*
 * Runs texts through stores with different keys, and through one whose key can't be had. Each
 * store gets its key from a function given to createSecrets, so no real keyring is asked. Until
 * open() has settled, encrypt throws.
 */
import { expect, test, vi } from 'vitest';
import { createSecrets } from './index.ts';

const key = (fill: number) => async () => new Uint8Array(32).fill(fill);

test('a sealed text opens with the same key only, and only unchanged', async () => {
  const [ours, other] = [createSecrets(key(1)), createSecrets(key(2))];
  expect(ours.available()).toBe(false);
  expect(() => ours.encrypt('early')).toThrow('unavailable');
  await Promise.all([ours.open(), other.open()]);
  const sealed = ours.encrypt('密码 secret');
  expect(Buffer.from(sealed).includes('secret')).toBe(false);
  expect(ours.decrypt(sealed)).toBe('密码 secret');
  expect(() => other.decrypt(sealed)).toThrow();
  const damaged = Uint8Array.from(sealed);
  // In the layout of seal.ts the last byte is encrypted text, so one flipped bit there no longer
  // fits the tag.
  damaged.set([(damaged.at(-1) ?? 0) ^ 1], damaged.length - 1);
  expect(() => ours.decrypt(damaged)).toThrow();
  // Shorter than the 29 bytes (1 + 12 + 16) that seal.ts puts before the text.
  expect(() => ours.decrypt(sealed.subarray(0, 20))).toThrow();
});

test('without a keyring the storage is unavailable and the start goes on', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const secrets = createSecrets(() => Promise.reject(new Error('no keyring')));
  await secrets.open();
  expect(secrets.available()).toBe(false);
  warn.mockRestore();
});
