import { textOf } from '../../../shared/record.ts';
import { hasTable } from '../columns.ts';
import { findRuinedStore, getDbConnection, type Store } from '../store.ts';
import { loadFallbackBackgroundOwnership } from './ownership-fallback.ts';
import {
  BACKGROUND_OWNERSHIP_TABLE,
  BACKGROUND_TABLE,
  backgroundSidecarExists,
  openBackgroundSidecar,
} from './sidecar.ts';

/**
 * The sessions in which background tasks run, which no list shows. Throws rather than leave one out. Read anew each
 * time, so that a task is hidden as soon as it is recorded.
 */
export function loadProfileSessionBackgroundTaskIds(profile?: string): Set<string> {
  const ids = new Set(loadFallbackBackgroundOwnership(profile).keys());
  const sidecar = openBackgroundSidecar(true, profile);
  if (!sidecar && backgroundSidecarExists(profile)) throw new Error('Failed to open background sidecar ownership');
  try {
    for (const table of [BACKGROUND_OWNERSHIP_TABLE, BACKGROUND_TABLE]) if (sidecar) addTaskIds(ids, sidecar, table);
  } catch (error) {
    console.error('[background-sidecar] Failed to load task ownership:', error);
    throw new Error('Failed to load background sidecar ownership');
  } finally {
    sidecar?.close();
  }
  try {
    const store = getDbConnection(true, profile);
    if (store) addTaskIds(ids, store, BACKGROUND_TABLE);
  } catch (error) {
    console.error("[db] The engine's store can not be read:", error);
    throw new Error(findRuinedStore(profile) ? 'history-ruined' : 'history-unreadable');
  }
  return ids;
}

function addTaskIds(ids: Set<string>, db: Store, table: string): void {
  if (!hasTable(db, table)) return;
  for (const row of db.prepare(`SELECT task_id FROM ${table}`).all()) {
    const id = textOf(row.task_id).trim();
    if (id) ids.add(id);
  }
}

/** The sessions of background tasks that have answered for these conversations. None when that can't be told. */
export function loadAnsweredBackgroundTaskIds(parentIds: readonly string[], profile?: string): string[] {
  const sidecar = openBackgroundSidecar(true, profile);
  try {
    if (!sidecar || !hasTable(sidecar, BACKGROUND_TABLE)) return [];
    return sidecar
      .prepare(`SELECT task_id FROM ${BACKGROUND_TABLE} WHERE session_id IN (SELECT value FROM json_each(?))`)
      .all(JSON.stringify(parentIds))
      .map((row) => textOf(row.task_id));
  } catch {
    return []; // The eraser asks again, until the answers themselves are gone.
  } finally {
    sidecar?.close();
  }
}
