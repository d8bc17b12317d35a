/*
 * Follows folder bindings from the page's calls down to the files in which they are kept, for a
 * local, an SSH and an HTTP engine. The first test compares only the keys that connections lead
 * to. The others write through pages and then read back through pages or through the readers for
 * deletion. Each test has a temporary home of its own, so no binding carries over to the next.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ConnectionConfig } from '../../../shared/engine/connection.ts';
import { createEngineStore } from '../engine-store.fixture.ts';
import { openHistoryPage } from '../page.fixture.ts';
import { closeDbConnection } from '../store.ts';
import { readHttpSessionContextFolders, readSshSessionContextFolders } from './deletion-folders.ts';
import { lockSessionContextFolders } from './reservations.ts';
import { clearDeletedHttpSessionContextFolders } from './target-folders.ts';
import { remoteFolderTarget } from './target-scope.ts';

let home: string;
// The local store must exist before a page writes to it, since binding a folder does nothing where
// there is no store.
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'folders-'));
  vi.stubEnv('OSTREL_HOME', home);
  const engine = createEngineStore(home);
  engine.session('talk');
  engine.close();
});
afterEach(() => {
  // The connection is closed while its files are still there.
  closeDbConnection();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

const ssh = (change = {}) =>
  ({ mode: 'ssh', ssh: { host: 'lab', username: 'me', port: 22, ...change } }) as ConnectionConfig;
const http = (remoteUrl = 'https://lab.test/v1', remoteChatTransport = 'dashboard') =>
  ({ mode: 'remote', remoteUrl, remoteChatTransport }) as ConnectionConfig;
const keyOf = (connection: ConnectionConfig, profile?: string) => remoteFolderTarget(connection, profile)?.scope.key;
const scopeOf = (connection: ConnectionConfig) => {
  const target = remoteFolderTarget(connection);
  if (!target) throw new Error('a remote engine');
  return target.scope;
};

test('every way to name one engine leads to one place, other engines to others', () => {
  // The host is trimmed, and port 0 falls back to 22.
  expect(keyOf(ssh({ host: ' lab ', port: 0 }))).toBe(keyOf(ssh()));
  // Only the origin counts: 443 is the default port of https and drops out, as do the path and the
  // query.
  expect(keyOf(http('https://lab.test:443/other?x=1'))).toBe(keyOf(http()));
  // Five connections, and the first again under another profile, make six keys. Passing
  // `undefined` keeps the default address, so the last one differs from `http()` by its transport
  // alone.
  const all = [ssh(), ssh({ port: 23 }), http(), http('http://lab.test'), http(undefined, 'auto')].map((it) =>
    keyOf(it),
  );
  expect(new Set([...all, keyOf(ssh(), 'work')]).size).toBe(6);
  // In turn: a blank host, a port above 65535, a login within the address, and a text that is no
  // URL.
  for (const unusable of [ssh({ host: ' ' }), ssh({ port: 70_000 }), http('https://me:x@lab.test'), http('lab')]) {
    expect(() => keyOf(unusable)).toThrow('session-deletion-ownership-unavailable');
  }
});

test('a cleared folder is forgotten here, and remembered as cleared for a remote engine', async () => {
  const local = openHistoryPage();
  await local['set-session-context-folder']('talk', '/a', 'default');
  expect(await local['get-session-context-folder']('talk')).toBe('/a');
  expect(await local['list-recent-session-context-folders']()).toEqual(['/a']);
  const remote = openHistoryPage({ connection: http() });
  // A remote binding needs its profile named; the same call succeeds once `default` is given.
  await expect(remote['set-session-context-folder']('far', '/b')).rejects.toThrow('ownership-unavailable');
  await remote['set-session-context-folder']('far', '/b', 'default');
  expect(await remote['get-session-context-folder']('far')).toBe('/b');
  expect(await remote['list-recent-session-context-folders'](20, 'default')).toEqual(['/b']);
  // The SSH engine has another key and thus another file, so `/b` doesn't show up there.
  expect(await openHistoryPage({ connection: ssh() })['list-recent-session-context-folders']()).toEqual([]);
  await remote['set-session-context-folder']('far', '', 'default');
  expect(await remote['get-session-context-folder']('far')).toBeNull();
  expect(await remote['list-recent-session-context-folders']()).toEqual([]);
  await local['set-session-context-folder']('talk', null, 'default');
  expect(await local['get-session-context-folder']('talk')).toBeNull();
  // The page answers null for a cleared folder, but the row is still there with an empty text.
  // Only the clearing after a deletion removes it.
  expect([...readHttpSessionContextFolders(['far'], scopeOf(http()))]).toEqual([['far', '']]);
  clearDeletedHttpSessionContextFolders(['far'], scopeOf(http()));
  expect([...readHttpSessionContextFolders(['far'], scopeOf(http()))]).toEqual([]);
});

test('folders that a running deletion holds stay as they are', async () => {
  const local = openHistoryPage();
  const far = openHistoryPage({ connection: ssh() });
  // The SSH hold on `talk` also blocks the local page, because a check without a scope looks
  // through all targets but the HTTP ones. The HTTP hold on `other` blocks neither page: the local
  // check skips it, and the SSH page asks for a different target.
  const release = lockSessionContextFolders(scopeOf(ssh()), ['talk'], 'ssh');
  const releaseHttp = lockSessionContextFolders(scopeOf(http()), ['other'], 'http');
  // Two deletions can't hold the same session of one target at once.
  expect(() => lockSessionContextFolders(scopeOf(ssh()), ['talk'], 'ssh')).toThrow('session-deletion-in-progress');
  for (const page of [local, far]) {
    await expect(page['set-session-context-folder']('talk', '/a', 'default')).rejects.toThrow('in-progress');
    expect(await page['set-session-context-folder']('other', '/a', 'default')).toBe(true);
  }
  release();
  releaseHttp();
  expect(await far['set-session-context-folder']('talk', '/a', 'default')).toBe(true);
});

test('what an earlier release kept in a local store counts over SSH, and stops a deletion over HTTP', async () => {
  // Both pages bind the same id, which leaves `/then` in the local store and `/now` in the SSH
  // engine's file.
  await openHistoryPage()['set-session-context-folder']('talk', '/then', 'default');
  await openHistoryPage({ connection: ssh() })['set-session-context-folder']('talk', '/now', 'default');
  const found = readSshSessionContextFolders(['talk', 'none'], scopeOf(ssh()));
  expect([...(found.get('talk') ?? [])].sort()).toEqual(['/now', '/then']);
  // The HTTP engine's own file knows nothing of `talk`, so the local row makes its owner
  // uncertain.
  expect(() => readHttpSessionContextFolders(['talk'], scopeOf(http()))).toThrow('ownership-unavailable');
  mkdirSync(join(home, 'profiles'));
  // The same SSH read succeeded above; the linked profile alone makes it refuse now.
  symlinkSync(home, join(home, 'profiles', 'linked'));
  expect(() => readSshSessionContextFolders(['talk'], scopeOf(ssh()))).toThrow('ownership-unavailable');
});
