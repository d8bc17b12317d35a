import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { purgePycache } from './bytecode.ts';
import { STAMP } from './stamp.ts';
import { emergencyBackupStateDb } from './store-guard.ts';
import { parseVenvBlockerScanOutput } from './venv-blockers.ts';
import { discardReplacedEngines } from './way-back.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'safeguards-'));
});
afterEach(() => rmSync(home, { recursive: true }));

test('a store at work is copied with what only its log holds, and the newest two copies stay', async () => {
  using store = new DatabaseSync(join(home, 'state.db'));
  store.exec("PRAGMA journal_mode = WAL; CREATE TABLE said (text); INSERT INTO said VALUES ('kept')");
  store.exec("BEGIN; INSERT INTO said VALUES ('not yet')");
  for (const day of [3, 1, 2]) await emergencyBackupStateDb(home, { now: new Date(Date.UTC(2026, 0, day)) });
  const stamps = ['2026-01-02T00-00-00-000Z', '2026-01-03T00-00-00-000Z'];
  expect(readdirSync(join(home, 'state-emergency')).sort()).toEqual(stamps);
  const path = join(home, 'state-emergency', `${stamps[0]}`, 'state.db');
  expect(statSync(path).mode & 0o777).toBe(0o600);
  using copy = new DatabaseSync(path);
  expect(copy.prepare('SELECT text FROM said').all()).toEqual([{ text: 'kept' }]);
});

test.each([
  [Buffer.alloc(10), '文件只有 10 字节'],
  [Buffer.alloc(4096), '疑似被清零'],
])('a damaged store pushes no good copy out', async (content, words) => {
  writeFileSync(join(home, 'state.db'), content);
  expect(await emergencyBackupStateDb(home)).toEqual({ backedUp: false, reason: expect.stringContaining(words) });
  expect(readdirSync(home)).toEqual(['state.db']);
});

test('a copy that would fill the disk is not begun', async ({ skip }) => {
  skip(spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=20m', 'tmpfs', home]).status !== 0, 'may mount no disk');
  try {
    using store = new DatabaseSync(join(home, 'state.db'));
    store.exec('CREATE TABLE said AS SELECT zeroblob(9e6)');
    expect(await emergencyBackupStateDb(home)).toMatchObject({ backedUp: false });
    expect(readdirSync(home)).toEqual(['state.db']);
  } finally {
    spawnSync('umount', ['--lazy', home]);
  }
});

test.each([
  ['was never seen to start', '', ['ostrel-agent', 'ostrel-agent.old']],
  ['has its stamp', 'v2', ['ostrel-agent']],
])('the engine before one that %s', async (_, stamp, left) => {
  vi.stubEnv('OSTREL_HOME', home);
  vi.stubEnv('QUORVEL_INSTALL_HOME', home);
  for (const name of ['ostrel-agent', 'ostrel-agent.old']) mkdirSync(join(home, name));
  writeFileSync(join(home, 'ostrel-agent', STAMP), stamp);
  await discardReplacedEngines();
  vi.unstubAllEnvs();
  expect(readdirSync(home)).toEqual(left);
});

test('bytecode is purged in the program only', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const folders = ['program/a/b', 'program/node_modules', 'program/.git', 'elsewhere'];
  for (const folder of folders) mkdirSync(join(home, folder, '__pycache__'), { recursive: true });
  symlinkSync(join(home, 'elsewhere'), join(home, 'program/link'));
  expect(await purgePycache(join(home, 'program'))).toEqual({ removed: 1, survived: [] });
  expect(folders.map((folder) => existsSync(join(home, folder, '__pycache__')))).toEqual([false, true, true, true]);
});

test.each([
  ['{"ok":true,"blocked":false,"processes":[]}', { kind: 'clear' }],
  ['{"ok":true,"blocked":true,"processes":[{"pid":4,"name":"a","cmdline":""}]}', { kind: 'blocked' }],
  ['{"ok":true,"blocked":true,"processes":[]}', { error: 'blocked is true but process list is empty' }],
  ['{"ok":true,"blocked":true,"processes":[{"pid":0}]}', { error: 'process pid must be a positive integer' }],
  ['Traceback', { error: 'malformed JSON' }],
])('a scan that says %s', (text, outcome) => expect(parseVenvBlockerScanOutput(text)).toMatchObject(outcome));
