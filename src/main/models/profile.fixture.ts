/*
 * Gives a test file a throwaway engine home on disk, with helpers to fill it. Calling
 * useTestProfile registers the hooks that create and remove the folder, so it belongs at the top
 * level of the file, and its helpers inside the tests. They share one folder variable with the
 * hooks.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, vi } from 'vitest';
import { closeDbConnection } from '../history/index.ts';
import { locateArtifact } from '../roots/index.ts';

/** A new engine home for each test of the file that calls this, in a build with the cloud. */
export function useTestProfile() {
  // Set anew before each test. The helpers read it when they are called, so they follow along to
  // the current folder.
  let folder = '';
  const write = (name: string, content: unknown) => {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), typeof content === 'string' ? content : JSON.stringify(content));
  };
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'quorvel-models-'));
    vi.stubEnv('OSTREL_HOME', join(folder, 'home'));
    vi.stubEnv('QUORVEL_INSTALL_HOME', join(folder, 'home'));
    write('package.json', { quorvelDistribution: { schemaVersion: 1, distribution: 'online' } });
    write('home/.env', '');
    locateArtifact({ application: folder, resources: folder });
  });
  afterEach(() => {
    // The connection is closed before the folder goes, since Windows refuses to delete a database
    // file that is still open.
    closeDbConnection();
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });
  return {
    write: (name: string, content: unknown) => write(join('home', name), content),
    /** The engine's session store, with conversations and their parents. */
    store(parents: Record<string, string | null> = {}, profile = 'default') {
      // The default profile lives in the home itself, another such as `work` in
      // home/profiles/work.
      const home = join(folder, 'home', ...(profile === 'default' ? [] : ['profiles', profile]));
      mkdirSync(home, { recursive: true });
      const db = new DatabaseSync(join(home, 'state.db'));
      // A test may open the same store again and add conversations, but an id that is already
      // there breaks the primary key and throws.
      db.exec('CREATE TABLE IF NOT EXISTS sessions (id TEXT PRIMARY KEY, parent_session_id TEXT)');
      const insert = db.prepare('INSERT INTO sessions VALUES (?, ?)');
      for (const [id, parent] of Object.entries(parents)) insert.run(id, parent);
      return db;
    },
  };
}
