/*
 * Runs the session store on real files in a fresh temporary folder, with a reversible toy seal as
 * its secret storage. The helpers look at `usable`, `ready` and `file` when they are called, so a
 * test can take the storage away midway or open a second store on the same file, as after a
 * restart. The cases follow a login through saving or staging, reading, recovery and deletion.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createSessionStore } from './session-store.ts';

/** Seals by turning the bytes over: enough to tell sealed from plain, and damage from both. */
const secrets = {
  available: () => usable,
  encrypt: (text: string) => Buffer.from(`sealed:${text}`).reverse(),
  decrypt: (bytes: Uint8Array) => {
    const text = Buffer.from(bytes).reverse().toString();
    // Bytes without the prefix fail to open, which the store reports as 'decrypt-failed'.
    if (!text.startsWith('sealed:')) throw new Error('sealed elsewhere');
    return text.slice('sealed:'.length);
  },
};

let usable: boolean;
let ready: boolean;
let folder: string;
let file: string;
let store: ReturnType<typeof createSessionStore>;
const invalidate = vi.fn();
beforeEach(() => {
  usable = true;
  ready = true;
  folder = mkdtempSync(join(tmpdir(), 'quorvel-session-'));
  file = join(folder, 'session.bin');
  store = start();
  invalidate.mockClear();
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const start = () => createSessionStore({ activeFile: () => file, secrets, ready: () => ready, invalidate });
const write = (record: unknown) => writeFileSync(file, secrets.encrypt(JSON.stringify(record)));

test('a login outlives the process, sealed', () => {
  store.saveSessionForAccount('tok-1', 42);
  expect(readFileSync(file, 'latin1')).not.toContain('tok-1');
  // The second store has no copy in memory, so its answers come from the file.
  const next = start();
  expect(next.loadSession()).toBe('tok-1');
  expect(next.loadSessionAccountId()).toBe('42');
  expect(next.loadSessionCatalogScopeKey()).toBe('account:42');
  expect(next.verifyPersistedSessionForAccount('tok-1', '42')).toBe(true);
  expect(next.verifyPersistedSessionForAccount('tok-2', '42')).toBe(false);
});

// These files can be opened, so none gets a recovery mark, whatever the record holds: 42 becomes
// '42', a blank account and an empty scope key vanish, and a missing token makes the record
// invalid.
test.each<[string, unknown, object]>([
  ['a numeric account', { token: 't', accountId: 42 }, { status: 'read', record: { token: 't', accountId: '42' } }],
  [
    'blanks and strangers',
    { token: 't', accountId: ' ', catalogScopeKey: '', x: 1 },
    { status: 'read', record: { token: 't' } },
  ],
  ['no token', { accountId: '42' }, { status: 'invalid' }],
  ['no record at all', null, { status: 'invalid' }],
])('a file with %s', (_, stored, expected) => {
  write(stored);
  expect(store.readPersistedSession()).toEqual(expected);
  expect(store.isSessionRecoveryRequired()).toBe(false);
});

test.each<[string, () => void]>([
  ['read-failed', () => mkdirSync(file)],
  [
    'storage-unavailable',
    () => {
      write({ token: 't' });
      usable = false;
    },
  ],
  ['decrypt-failed', () => writeFileSync(file, 'sealed on another machine')],
])('a file that can’t be used is marked, not forgotten: %s', (reason, damage) => {
  damage();
  // The second reading meets the same reason already marked and must not invalidate again.
  for (let reading = 0; reading < 2; reading += 1) {
    expect(store.readPersistedSession()).toEqual({ status: 'unknown', reason });
  }
  expect(invalidate).toHaveBeenCalledTimes(1);
  expect(store.sessionRecoveryReason()).toBe(reason);
  expect(store.loadSession()).toBeUndefined();
});

test('without a keyring a login lasts as long as the process, and never reaches the disk', () => {
  usable = false;
  store.saveSessionForAccount('tok-1', '7');
  expect(store.loadSession()).toBe('tok-1');
  // The missing file is noticed before the storage is tried, so no recovery mark is set.
  expect(store.readPersistedSession()).toEqual({ status: 'missing' });
  ready = false;
  store.saveSessionForAccount('tok-2', '7');
  // A save before the desktop is ready is dropped whole, and 'tok-1' stays in memory.
  expect(store.loadSession()).toBe('tok-1');
});

test('a staged login takes effect once, and can be taken back with everything around it', () => {
  writeFileSync(file, 'damaged');
  store.readPersistedSession();
  const commit = store.prepareSessionForAccount('tok-1', '7');
  if (!commit.ok) throw new Error('not staged');
  // Nothing is published yet: the file still holds 'damaged' instead of the staged bytes, so the
  // login can't take effect.
  expect(commit.finalize()).toBe(false);
  expect(commit.publish()).toBe(true);
  expect(commit.finalize()).toBe(true);
  expect(store.isSessionRecoveryRequired()).toBe(false);
  expect(store.loadSession()).toBe('tok-1');

  // Brings back three things together: the old bytes, the recovery mark with its reason, and the
  // empty memory.
  expect(commit.rollback()).toBe(true);
  expect(readFileSync(file, 'utf8')).toBe('damaged');
  expect(store.sessionRecoveryReason()).toBe('decrypt-failed');
  expect(store.loadSession()).toBeUndefined();
});

test('of two staged logins the second finds the file changed', () => {
  const [first, second] = [store.prepareSessionForAccount('tok-1', '7'), store.prepareSessionForAccount('tok-2', '7')];
  if (!first.ok || !second.ok) throw new Error('not staged');
  // Both were staged while the file was missing; publishing the first ends that condition for the
  // second.
  expect([first.publish(), second.publish()]).toEqual([true, false]);
  expect(first.finalize()).toBe(true);
  expect(store.prepareSessionForAccount('tok', ' ')).toEqual({ ok: false, error: 'session-persist-failed' });
});

test('a login that couldn’t be deleted is not reported as gone', () => {
  // A folder with something in it can be neither read as a file nor removed like one, so the mark
  // outlasts the first attempt to clear.
  mkdirSync(file);
  writeFileSync(join(file, 'in the way'), '');
  store.readPersistedSession();
  expect(store.clearSession()).toBe(false);
  expect(store.isSessionRecoveryRequired()).toBe(true);
  rmSync(file, { recursive: true });
  expect(store.clearSession()).toBe(true);
  expect(store.isSessionRecoveryRequired()).toBe(false);
});
