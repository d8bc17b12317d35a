import type { CachedSession } from '../../../shared/history/sessions.ts';
import { setSessionContextFolder } from '../folders/index.ts';
import { loadProfileSessionBackgroundTaskIds } from '../overlays/index.ts';
import { getDbConnection, openDatabase, type Store, storePath } from '../store.ts';
import type { SessionCache } from './cache-file.ts';
import { createRest } from './rest.ts';
import {
  firstUserMessages,
  readContinuations,
  readListableSessions,
  type StoredSession,
  sessionOrigin,
} from './stored-sessions.ts';
import { generateTitle, isOwnTitle } from './title.ts';

interface CacheFile {
  readCache(profile?: string): SessionCache;
  writeCache(cache: SessionCache, profile?: string): void;
}

/** Brings the list of a profile's conversations up to date with the engine's store. */
export function createSessionSync(file: CacheFile, newConversationTitle: () => string) {
  /** The state of the store at the last sync, to tell that nothing was written since. */
  let synced: { db: Store; version: unknown; cache: SessionCache } | undefined;
  let last: Promise<void> = Promise.resolve();

  /** Never fails for the store's sake: the list then stays as it is. */
  function syncSessionCache(profile?: string): Promise<void> {
    const sync = last.then(() => syncNow(profile));
    last = sync.catch(() => {}); // Its caller hears of it; the next one is not concerned.
    return sync;
  }

  async function syncNow(profile?: string): Promise<void> {
    const tasks = loadProfileSessionBackgroundTaskIds(profile);
    const cache = file.readCache(profile);
    const visible = cache.sessions.filter((row) => !tasks.has(row.id));
    const db = getDbConnection(true, profile);
    if (!db) {
      if (visible.length < cache.sessions.length) file.writeCache({ ...cache, sessions: visible }, profile);
      return;
    }
    try {
      const version = db.prepare('PRAGMA data_version').get()?.data_version;
      if (synced?.db === db && synced.version === version && synced.cache === cache) return;
      const sessions = await readSessions(visible, tasks, profile);
      // Renamed or deleted meanwhile: what was read is older than that.
      if (file.readCache(profile) !== cache) return await syncNow(profile);
      bindInheritedFolders(sessions, profile);
      file.writeCache({ sessions: sessions.map(({ row }) => row), lastSync: Math.floor(Date.now() / 1000) }, profile);
      synced = { db, version, cache: file.readCache(profile) };
    } catch (error) {
      console.error('[session-cache] sync failed; returning the cached sessions unchanged:', error);
    }
  }

  async function readSessions(cached: CachedSession[], tasks: Set<string>, profile?: string): Promise<SyncedSession[]> {
    const rest = createRest();
    const known = new Map(cached.map((row) => [row.id, row]));
    const ownTitle = (id: string) => {
      const title = known.get(id)?.title;
      return isOwnTitle(title) ? title : undefined;
    };
    // A connection of its own, since others may need the shared one meanwhile; and one view of the store for all
    // queries, so that a row missing from the first is really gone.
    const db = openDatabase(storePath(profile), 'ro');
    try {
      db.exec('BEGIN');
      const stored: StoredSession[] = [];
      for (const row of readListableSessions(db)) {
        if (!tasks.has(row.id)) stored.push(row);
        await rest();
      }
      const listed = new Set(stored.map((row) => row.id));
      const gone = cached.filter((row) => !listed.has(row.id)).map((row) => row.id);
      const next = new Map(readContinuations(db, gone).map((row) => [row.id, row]));
      const firstMessage = firstUserMessages(db);
      const sessions: SyncedSession[] = [];
      for (const session of stored) {
        await rest();
        const { id } = session;
        const before = next.get(id);
        // A conversation that went on in a new session keeps the name under which the user knows it.
        const title =
          session.title ||
          ownTitle(id) ||
          (before?.same && ownTitle(before.origin)) ||
          generateTitle(firstMessage(id), newConversationTitle());
        const inherited = session.folder ? null : (before?.folder ?? null);
        sessions.push({ row: cachedSession(session, title, known.get(id)?.model), inherited });
      }
      return sessions;
    } finally {
      db.close();
    }
  }

  return { syncSessionCache };
}

interface SyncedSession {
  row: CachedSession;
  /** A folder to bind: that of the session which this one goes on with. */
  inherited: string | null;
}

const cachedSession = (session: StoredSession, title: string, knownModel: string | undefined): CachedSession => ({
  id: session.id,
  title,
  startedAt: session.startedAt,
  ...(session.lastActivityAt !== null && { lastActivityAt: session.lastActivityAt }),
  ...sessionOrigin(session.source, session.initiator),
  messageCount: session.messageCount,
  model: session.model || knownModel || '',
  contextFolder: session.folder,
});

function bindInheritedFolders(sessions: readonly SyncedSession[], profile?: string): void {
  for (const { row, inherited } of sessions) {
    if (!inherited) continue;
    try {
      setSessionContextFolder(row.id, inherited, profile);
      row.contextFolder = inherited;
    } catch {
      // The engine is writing, or a deletion holds the folder.
    }
  }
}
