import type { DatabaseSync } from 'node:sqlite';

const TABLE = 'desktop_session_model_overrides';

/** Columns that earlier releases didn't have, in the order in which they came. */
const LATER_COLUMNS = {
  api_mode: 'TEXT DEFAULT NULL',
  api_mode_present: 'INTEGER NOT NULL DEFAULT 0',
  schema_version: 'INTEGER NOT NULL DEFAULT 1',
  route_kind: 'TEXT DEFAULT NULL',
  credential_slot: 'TEXT DEFAULT NULL',
  capability_set_id: 'TEXT DEFAULT NULL',
  capability_set_version: 'INTEGER DEFAULT NULL',
  provenance: 'TEXT DEFAULT NULL',
  migration_version: 'INTEGER NOT NULL DEFAULT 0',
};

/** A conversation's route as it is stored: schema 1 is what the user picked, schema 2 what the engine proved. */
export interface StoredRoute {
  session_id: string;
  provider: string;
  model: string;
  base_url: string;
  api_mode: string | null;
  api_mode_present: 0 | 1;
  schema_version: 1 | 2;
  route_kind: string | null;
  credential_slot: string | null;
  capability_set_id: string | null;
  capability_set_version: number | null;
  provenance: string | null;
  migration_version: 0 | 1;
}

/** Columns that an old table lacks are absent. Reading never changes the engine's store. */
export function readRoute(store: DatabaseSync, sessionId: string): Partial<StoredRoute> | undefined {
  if (columns(store).size === 0) return undefined;
  return store.prepare(`SELECT * FROM ${TABLE} WHERE session_id = ?`).get(sessionId) as
    | Partial<StoredRoute>
    | undefined;
}

export function writeRoute(store: DatabaseSync, route: StoredRoute): void {
  ensureSessionRouteTable(store);
  const names = Object.keys(route);
  store
    .prepare(`
      INSERT INTO ${TABLE} (${names}, updated_at) VALUES (${names.map((name) => `:${name}`)}, strftime('%s', 'now'))
      ON CONFLICT (session_id) DO UPDATE SET
        ${names.map((name) => `${name} = excluded.${name}`)}, updated_at = excluded.updated_at`)
    .run({ ...route });
}

export function deleteRoute(store: DatabaseSync, sessionId: string): void {
  if (columns(store).size > 0) store.prepare(`DELETE FROM ${TABLE} WHERE session_id = ?`).run(sessionId);
}

/** Creates the table in the engine's store, or gives an earlier release's table what it lacks. */
export function ensureSessionRouteTable(store: DatabaseSync): void {
  const present = columns(store);
  const later = Object.entries(LATER_COLUMNS).map(([name, type]) => `${name} ${type}`);
  if (present.size === 0) {
    store.exec(`CREATE TABLE IF NOT EXISTS ${TABLE} (
      session_id TEXT PRIMARY KEY, provider TEXT NOT NULL, model TEXT NOT NULL, base_url TEXT NOT NULL DEFAULT '',
      ${later}, updated_at REAL NOT NULL DEFAULT (strftime('%s', 'now')))`);
    return;
  }
  const missing = Object.keys(LATER_COLUMNS).flatMap((name, index) => (present.has(name) ? [] : (later[index] ?? [])));
  for (const column of missing) store.exec(`ALTER TABLE ${TABLE} ADD COLUMN ${column}`);
}

function columns(store: DatabaseSync): Set<unknown> {
  const rows = store.prepare('SELECT name FROM pragma_table_info(?)').all(TABLE);
  return new Set(rows.map(({ name }) => name));
}
