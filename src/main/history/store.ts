import { closeSync, openSync, statSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { pathToFileURL } from 'node:url';
import { activeStateDbPath, profilePaths } from '../profile-paths/index.ts';

/** How long a read or a write waits for the engine to finish its own; the main process stands still meanwhile. */
const BUSY_WAIT_MS = 500;

/** The folder beside a store in which it is copied before the engine is replaced, each copy in a folder of its own. */
export const EMERGENCY_COPIES = 'state-emergency';

interface Connection {
  db: DatabaseSync;
  path: string;
  /** Tells a store that was replaced, for instance by a restored backup, from the one that was opened. */
  file: string;
}

export type Store = DatabaseSync;

/**
 * The connections to the engine's session store: one for reading and one for writing, each for one profile at a time.
 * Asking for another profile closes the previous connection of that kind, so use it up before the next `await`.
 */
function createStoreConnections() {
  const open: { read?: Connection; write?: Connection } = {};

  let closings = 0;

  const close = (kind: 'read' | 'write') => {
    open[kind]?.db.close();
    open[kind] = undefined;
  };

  /** The store of a profile, the active one's when none is named; null when there is none. Never creates it. */
  function getDbConnection(readOnly = true, profile?: string): Store | null {
    const path = storePath(profile);
    const kind = readOnly ? 'read' : 'write';
    const file = fileIdentity(path);
    const current = open[kind];
    if (file !== undefined && current?.path === path && current.file === file && !isOutdated(current))
      return current.db;
    close(kind);
    if (file === undefined) return null;
    try {
      open[kind] = { db: openDatabase(path, readOnly ? 'ro' : 'rw'), path, file };
    } catch (error) {
      console.error(`[db] Failed to open database at ${path}:`, error);
      return null;
    }
    return open[kind].db;
  }

  function closeDbConnection(): void {
    closings += 1;
    close('read');
    close('write');
  }

  /** For long work, which must not open again what somebody has closed: holds until then, and while the root stays. */
  function storeLease(profile: string): () => boolean {
    const [before, path] = [closings, storePath(profile)];
    return () => closings === before && storePath(profile) === path;
  }

  return { getDbConnection, closeDbConnection, storeLease };
}

/**
 * Opens an existing file, or with "rwc" one that is created when missing, for this user alone. A store's foreign keys are
 * the engine's to keep: a deletion takes the sessions at once, and their messages bit by bit.
 */
export function openDatabase(path: string, mode: 'ro' | 'rw' | 'rwc'): DatabaseSync {
  if (mode === 'rwc') closeSync(openSync(path, 'a', 0o600));
  const open = (as: typeof mode) =>
    new DatabaseSync(databaseUrl(path, as), {
      readOnly: as === 'ro',
      timeout: BUSY_WAIT_MS,
      enableForeignKeyConstraints: false,
    });
  const db = open(mode);
  // What is deleted is overwritten, not just marked as free.
  if (mode !== 'ro') db.exec('PRAGMA secure_delete = ON');
  if (mode !== 'ro') return db;
  const obstacle = readingObstacle(db);
  if (obstacle === SQLITE_READONLY) {
    db.close();
    // A writer was killed half-way. The next one to look undoes its half, but a mere reader may not.
    const writer = open('rw');
    readingObstacle(writer);
    writer.close();
    return open(mode);
  }
  if (!NO_ROOM.includes(obstacle) || statSync(`${path}-wal`, { throwIfNoEntry: false })?.size) return db;
  db.close();
  return openAsItLies(path);
}

/** Connections that notice no writer, with the state of the files that they were opened in. */
const unshared = new WeakMap<Store, string>();

/**
 * The first reader makes the file through which all share the store, and a full disk has no room for that. While the
 * log is empty everything is in the store's own file, which can be read without.
 */
function openAsItLies(path: string): Store {
  const address = databaseUrl(path, 'ro');
  address.searchParams.set('immutable', '1');
  const state = writtenState(path);
  const db = new DatabaseSync(address, { readOnly: true });
  unshared.set(db, state);
  return db;
}

const isOutdated = ({ db, path }: Connection): boolean => unshared.has(db) && unshared.get(db) !== writtenState(path);

const writtenState = (path: string): string =>
  [path, `${path}-wal`]
    .map((file) => statSync(file, { throwIfNoEntry: false }))
    .map((stat) => `${stat?.size}:${stat?.mtimeMs}`)
    .join();

/** SQLite takes no host in a file's address, so that of a Windows network folder becomes part of the path. */
export function databaseUrl(path: string, mode: string, windows = process.platform === 'win32'): URL {
  const { host, pathname } = pathToFileURL(path, { windows });
  return new URL(`file://${host && `//${host}`}${pathname}?mode=${mode}`);
}

const SQLITE_BUSY = 5;
const SQLITE_READONLY = 8;
const SQLITE_IOERR = 10;
const SQLITE_CORRUPT = 11;
const SQLITE_FULL = 13;
const SQLITE_CANTOPEN = 14;
const SQLITE_NOTADB = 26;
const NO_ROOM = [SQLITE_IOERR, SQLITE_FULL, SQLITE_CANTOPEN];

const sqliteCode = (error: unknown): number => Number((error as { errcode?: number } | undefined)?.errcode) & 0xff;

export const isStoreBusy = (error: unknown): boolean => sqliteCode(error) === SQLITE_BUSY;
export const isStoreDamaged = (error: unknown): boolean => sqliteCode(error) === SQLITE_CORRUPT;

/** Fails at once while somebody else writes. */
export function withoutWaiting<T>(db: Store, work: () => T): T {
  db.exec('PRAGMA busy_timeout = 0');
  try {
    return work();
  } finally {
    db.exec(`PRAGMA busy_timeout = ${BUSY_WAIT_MS}`);
  }
}

/** SQLite's code for why it can't begin to read, or 0. Of what can't be got round, the reader's own query tells. */
function readingObstacle(db: Store): number {
  try {
    db.prepare('PRAGMA schema_version').get();
    return 0;
  } catch (error) {
    return sqliteCode(error);
  }
}

/** All of `work` or nothing of it. A writer waits for its turn before it reads, so that nothing changes in between. */
export function inTransaction<T>(db: Store, kind: 'read' | 'write', work: () => T): T {
  db.exec(kind === 'write' ? 'BEGIN IMMEDIATE' : 'BEGIN');
  try {
    const result = work();
    db.exec('COMMIT');
    return result;
  } catch (error) {
    if (db.isTransaction) db.exec('ROLLBACK');
    throw error;
  }
}

export const storePath = (profile?: string): string => (profile ? profilePaths(profile).stateDb : activeStateDbPath());

/** Tells a store that can't be opened from one that doesn't exist. */
export const hasStore = (profile?: string): boolean => fileIdentity(storePath(profile)) !== undefined;

/** The path of a store that no engine can start on, since not even its list of tables can be read. */
export function findRuinedStore(profile?: string): string | undefined {
  try {
    getDbConnection(true, profile)?.prepare('SELECT count(*) FROM sqlite_master').get();
    return undefined;
  } catch (error) {
    return isStoreDamaged(error) || sqliteCode(error) === SQLITE_NOTADB ? storePath(profile) : undefined;
  }
}

function fileIdentity(path: string): string | undefined {
  const stat = statSync(path, { bigint: true, throwIfNoEntry: false });
  return stat?.isFile() ? `${stat.dev}:${stat.ino}` : undefined;
}

export const { getDbConnection, closeDbConnection, storeLease } = createStoreConnections();
