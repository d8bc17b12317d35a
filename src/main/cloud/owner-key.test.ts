/*
 * Checks that the key file made on first use gives the same fingerprints after a restart, is
 * refused when damaged and gets narrow rights. Every `createFingerprints` call keeps its own key
 * in memory, so a second call on the same path acts as a new start and has to read the file.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { buildOwnerKeyWindowsAclArgs, createFingerprints, secureOwnerKeyFile, windowsPrincipal } from './owner-key.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quorvel-key-'));
  // The `user` folder doesn't exist yet, so loading the key has to create it.
  file = join(folder, 'user', 'owner.key');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test('fingerprints stay comparable through every start, and apart by purpose', () => {
  const first = createFingerprints(() => file);
  const print = first('quorvel-managed-account', 'secret');
  expect(print).toMatch(/^hmac-sha256:[0-9a-f]{64}$/);
  expect(first('quorvel-managed-endpoint', 'secret')).not.toBe(print);
  // Rights are widened on purpose: the second load must narrow a key file that already exists, not
  // just a new one.
  if (process.platform !== 'win32') chmodSync(file, 0o644);
  expect(createFingerprints(() => file)('quorvel-managed-account', 'secret')).toBe(print);
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);
});

test('a damaged key is neither used nor replaced', () => {
  createFingerprints(() => file)('quorvel-managed-account', 'x');
  // One byte short of the 32 required. The file exists, so no new key is written over it, and the
  // length check throws.
  writeFileSync(file, Buffer.alloc(31));
  expect(() => createFingerprints(() => file)('quorvel-managed-account', 'x')).toThrow(
    'managed-runtime-owner-key-invalid',
  );
  expect(readFileSync(file)).toHaveLength(31);
});

test('on Windows the key is the current user’s alone', () => {
  expect(windowsPrincipal({ USERNAME: 'ann', USERDOMAIN: 'OFFICE' }, 'x')).toBe('OFFICE\\ann');
  expect(windowsPrincipal({ USERNAME: ' ' }, 'ann')).toBe('ann');
  expect(() => windowsPrincipal({}, '')).toThrow('managed-runtime-owner-principal-unavailable');
  expect(buildOwnerKeyWindowsAclArgs('k', 'ann')).toEqual(['k', '/inheritance:r', '/grant:r', 'ann:(R,W)']);
});

test('an account that Windows’ tool can’t find signs in all the same', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Elsewhere than on Windows `icacls.exe` is missing, so the call fails there too; either way one
  // warning is logged and the key is still used.
  vi.stubEnv('USERDOMAIN', 'no such directory');
  const print = createFingerprints(
    () => file,
    (path) => secureOwnerKeyFile(path, 'win32'),
  )('quorvel-managed-account', 'secret');
  vi.unstubAllEnvs();
  expect([print, warn.mock.calls.length]).toEqual([expect.stringMatching(/^hmac-sha256:/), 1]);
  warn.mockRestore();
});
