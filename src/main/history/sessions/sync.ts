import { type CachedSession, compareSessionActivity } from '../../../shared/history/sessions.ts';
import { writeInheritedFolder } from '../folders/index.ts';
import { loadProfileSessionBackgroundTaskIds } from '../overlays/index.ts';
import { getDbConnection, hasStore, inTransaction, openDatabase, type Store, storePath } from '../store.ts';
import { whenStoreIsFree } from '../when-free.ts';
import { readCache } from './cache-file.ts';
import { readSessions, type SyncedSession } from './read-sessions.ts';
import { latestMessage } from './stored-sessions.ts';

const INHERITANCE_PATIENCE_MS = 500;

/** Of what is damaged the list keeps what it has. What is only out of reach for now is worth another attempt. */
type StoreReading = 'whole' | 'damaged' | 'failed';

/** Brings the list of a profile's conversations up to date with the engine's store. */
export function createSessionSync(newConversationTitle: () => string) {
  /** The state of the store at the last sync, to tell that nothing was written since. */
  let synced:
    | { db: Store; cache: unknown; version: unknown; sessions: unknown; isWhole: boolean; message: number | undefined }
    | undefined;
  let last: Promise<unknown> = Promise.resolve();

  /** Where the store, or some of it, can't be read, what the list has of that part stays. */
  function syncSessionCache(profile: string): Promise<StoreReading> {
    const sync = last.then(() => syncNow(profile));
    last = sync.catch(() => {}); // Its caller hears of it; the next one is not concerned.
    return sync;
  }

  async function syncNow(profile: string): Promise<StoreReading> {
    const cache = await readCache(profile);
    const tasks = loadProfileSessionBackgroundTaskIds(profile);
    const db = getDbConnection(true, profile);
    if (!db) return hasStore(profile) ? 'failed' : 'whole';
    try {
      const before = cache.sessions;
      const version = db.prepare('PRAGMA data_version').get()?.data_version;
      if (synced?.db === db && synced.version === version && synced.sessions === before) return readingOf(synced);
      // Rows of another store, or that somebody else has written, may be behind it.
      const since = synced?.db === db && synced.cache === cache && synced.isWhole ? synced.message : undefined;
      const { changed, kept, isWhole, message } = await readStore(before, tasks, profile, since);
      await storeInheritances(changed, profile);
      const isNews = changed.length > 0 || kept.length < before.length;
      // Renamed or deleted meanwhile: what was read is older than that.
      if (cache.sessions !== before) return await syncNow(profile);
      // Rows that are kept have their order, which leaves the sorting next to nothing to do.
      if (isNews) cache.replace([...changed.map(({ row }) => row), ...kept].sort(compareSessionActivity));
      synced = { db, cache, version, sessions: cache.sessions, isWhole, message };
      return readingOf(synced);
    } catch (error) {
      console.error('[session-cache] sync failed; the cached sessions stay as they are:', error);
      return 'failed';
    }
  }

  /**
   * A connection of its own, since others may need the shared one meanwhile; and one view of the store for all queries,
   * so that a row missing from the first is really gone.
   */
  async function readStore(
    cached: readonly CachedSession[],
    hidden: ReadonlySet<string>,
    profile: string,
    since: number | undefined,
  ) {
    const db = openDatabase(storePath(profile), 'ro');
    try {
      db.exec('BEGIN');
      const message = latestMessage(db);
      return { message, ...(await readSessions(db, { cached, hidden, untitled: newConversationTitle(), since })) };
    } finally {
      db.close();
    }
  }

  return { syncSessionCache };
}

const readingOf = ({ isWhole }: { isWhole: boolean }): StoreReading => (isWhole ? 'whole' : 'damaged');

/** The engine begins the session after a compression without a name, and knows nothing of folders. */
async function storeInheritances(sessions: readonly SyncedSession[], profile: string): Promise<void> {
  const heirs = sessions.filter(({ inherits }) => inherits);
  for (let from = 0; from < heirs.length; from += 200) {
    const store = (db: Store) => {
      // OR IGNORE: an engine may allow each title once only.
      const name = db.prepare(`UPDATE OR IGNORE sessions SET title = ? WHERE id = ? AND ifnull(title, '') = ''`);
      for (const { row, inherits } of heirs.slice(from, from + 200)) {
        if (inherits?.title) name.run(inherits.title, row.id);
        if (inherits?.folder) writeInheritedFolder(db, row.id, inherits.folder);
      }
    };
    try {
      await whenStoreIsFree(profile, INHERITANCE_PATIENCE_MS, (db) => inTransaction(db, 'write', () => store(db)));
    } catch (error) {
      console.warn('[session-cache] names and folders not passed on:', error); // The list shows them all the same.
      return;
    }
    await new Promise(setImmediate);
  }
}
