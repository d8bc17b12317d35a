/*
 * Shows, on a one-megabyte disk mounted over the test home, that sessions can be listed while
 * nothing more can be written, and that a row added through another connection appears once there
 * is room again.
 */
import { spawnSync } from 'node:child_process';
import { rmSync, writeFileSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { createEngineStore } from './engine-store.fixture.ts';
import { closeDbConnection, getDbConnection } from './store.ts';

const home = useTestHome();
const ids = () =>
  getDbConnection(true, 'default')
    ?.prepare('SELECT id FROM sessions ORDER BY id')
    .all()
    .map(({ id }) => id);

test('a store is read on a full disk, and what is written later is seen', ({ skip }) => {
  // Mounting comes before the store is made, as a later mount would hide its files; where it
  // fails, the test is skipped.
  skip(spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=1m', 'tmpfs', home.path()]).status !== 0, 'may mount no disk');
  try {
    const engine = createEngineStore(home.path());
    engine.session('first');
    engine.close();
    // The ballast is as large as the whole disk, part of which the store already takes.
    expect(() => writeFileSync(home.path('ballast'), Buffer.alloc(2 ** 20))).toThrow('ENOSPC');
    expect(ids()).toEqual(['first']);

    rmSync(home.path('ballast'));
    using later = new DatabaseSync(home.path('state.db'));
    later.exec(`INSERT INTO sessions (id, source, started_at) VALUES ('second', 'desktop', 1)`);
    expect(ids()).toEqual(['first', 'second']);
  } finally {
    closeDbConnection();
    spawnSync('umount', ['--lazy', home.path()]);
  }
});
