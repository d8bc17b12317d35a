import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { profileExists, profileHome } from '../../profile-paths/index.ts';
import { tableColumns } from '../columns.ts';
import { deleteRowsOfSessions, NOW } from '../own-tables.ts';
import { openDatabase, type Store } from '../store.ts';

export const BACKGROUND_SIDECAR_FILE = 'desktop-session-overlays.db';
export const BACKGROUND_TABLE = 'desktop_session_background_exchanges';
export const BACKGROUND_OWNERSHIP_TABLE = 'desktop_background_task_ownership';
export const BACKGROUND_PARENT_TOMBSTONE_TABLE = 'desktop_background_parent_tombstones';

export const backgroundSidecarExists = (profile?: string): boolean => existsSync(sidecarPath(profile));

/**
 * The database of what the application knows of background tasks and the engine doesn't. Null when it can't be opened,
 * or is to be read and doesn't exist. Close it with the operation.
 */
export function openBackgroundSidecar(readOnly: boolean, profile?: string): Store | null {
  const path = sidecarPath(profile);
  if (readOnly && !existsSync(path)) return null;
  try {
    // A late answer must not bring back the folder of a profile that was deleted.
    if (!readOnly && profileExists(profile)) mkdirSync(profileHome(profile), { recursive: true });
    return openDatabase(path, readOnly ? 'ro' : 'rwc');
  } catch (error) {
    console.error(`[background-sidecar] Failed to open ${path}:`, error);
    return null;
  }
}

/** Creates what is missing, and gives every exchange that was stored before owners were recorded its owner. */
export function ensureBackgroundSidecarSchema(db: Store): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS ${BACKGROUND_TABLE} (
      id INTEGER PRIMARY KEY AUTOINCREMENT, session_id TEXT NOT NULL, task_id TEXT NOT NULL,
      question TEXT NOT NULL, answer TEXT NOT NULL, after_message_id INTEGER NOT NULL DEFAULT -1,
      created_at REAL NOT NULL DEFAULT (${NOW}), updated_at REAL NOT NULL DEFAULT (${NOW}),
      UNIQUE (session_id, task_id));
    CREATE INDEX IF NOT EXISTS idx_${BACKGROUND_TABLE}_session ON ${BACKGROUND_TABLE} (session_id, id);`);
  if (!backgroundTableHasAnchor(db)) {
    db.exec(`ALTER TABLE ${BACKGROUND_TABLE} ADD COLUMN after_message_id INTEGER NOT NULL DEFAULT -1`);
  }
  ensureOwnershipTables(db);
  db.exec(`INSERT OR IGNORE INTO ${BACKGROUND_OWNERSHIP_TABLE} (task_id, parent_session_id, question)
    SELECT task_id, session_id, question FROM ${BACKGROUND_TABLE} ORDER BY id`);
}

export function ensureOwnershipTables(db: Store): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS ${BACKGROUND_OWNERSHIP_TABLE} (
      task_id TEXT PRIMARY KEY, parent_session_id TEXT NOT NULL, question TEXT NOT NULL DEFAULT '',
      parent_deleted INTEGER NOT NULL DEFAULT 0,
      created_at REAL NOT NULL DEFAULT (${NOW}), updated_at REAL NOT NULL DEFAULT (${NOW}));
    CREATE TABLE IF NOT EXISTS ${BACKGROUND_PARENT_TOMBSTONE_TABLE} (
      parent_session_id TEXT PRIMARY KEY, deleted_at REAL NOT NULL DEFAULT (${NOW}));
    CREATE INDEX IF NOT EXISTS idx_${BACKGROUND_OWNERSHIP_TABLE}_parent
      ON ${BACKGROUND_OWNERSHIP_TABLE} (parent_session_id);`);
  if (!backgroundOwnershipHasQuestion(db)) {
    db.exec(`ALTER TABLE ${BACKGROUND_OWNERSHIP_TABLE} ADD COLUMN question TEXT NOT NULL DEFAULT ''`);
  }
}

export const backgroundTableHasAnchor = (db: Store): boolean =>
  tableColumns(db, BACKGROUND_TABLE).has('after_message_id');

export const backgroundOwnershipHasQuestion = (db: Store): boolean =>
  tableColumns(db, BACKGROUND_OWNERSHIP_TABLE).has('question');

/** Removes a session's exchanges from `state.db`, where earlier releases kept them. */
export function deleteStoredBackgroundExchanges(db: Store, sessionIds: readonly string[]): void {
  deleteRowsOfSessions(db, BACKGROUND_TABLE, sessionIds);
}

const sidecarPath = (profile?: string): string => join(profileHome(profile), BACKGROUND_SIDECAR_FILE);
