import type { CachedSession } from '../../../shared/history-sessions.ts';
import { setSessionContextFolder } from '../folders/index.ts';
import { loadProfileSessionBackgroundTaskIds } from '../overlays/index.ts';
import { getDbConnection, inTransaction, type Store } from '../store.ts';
import type { SessionCache } from './cache-file.ts';
import { firstUserMessages, readContinuations, readListableSessions, sessionOrigin } from './stored-sessions.ts';
import { generateTitle, isOwnTitle } from './title.ts';

interface CacheFile {
  readCache(profile?: string): SessionCache;
  writeCache(cache: SessionCache, profile?: string): void;
}

/** Brings the list of a profile's conversations up to date with the engine's store. */
export function createSessionSync(file: CacheFile, newConversationTitle: () => string) {
  /** The state of the store at the last sync, to tell that nothing was written since. */
  let synced: { db: Store; version: unknown; cache: SessionCache } | undefined;

  function syncSessionCache(profile?: string): readonly CachedSession[] {
    const tasks = loadProfileSessionBackgroundTaskIds(profile);
    const cache = file.readCache(profile);
    const visible = cache.sessions.filter((row) => !tasks.has(row.id));
    const db = getDbConnection(true, profile);
    if (!db) {
      if (visible.length < cache.sessions.length) file.writeCache({ ...cache, sessions: visible }, profile);
      return visible;
    }
    try {
      const version = db.prepare('PRAGMA data_version').get()?.data_version;
      if (synced?.db === db && synced.version === version && synced.cache === cache) return visible;
      const sessions = readSessions(db, visible, tasks, profile);
      file.writeCache({ sessions, lastSync: Math.floor(Date.now() / 1000) }, profile);
      synced = { db, version, cache: file.readCache(profile) };
      return synced.cache.sessions;
    } catch (error) {
      console.error('[session-cache] sync failed; returning the cached sessions unchanged:', error);
      return visible;
    }
  }

  function readSessions(db: Store, cached: CachedSession[], tasks: Set<string>, profile?: string): CachedSession[] {
    const known = new Map(cached.map((row) => [row.id, row]));
    const ownTitle = (id: string) => {
      const title = known.get(id)?.title;
      return isOwnTitle(title) ? title : undefined;
    };
    // One view of the store for all queries, so that a row missing from the first is really gone.
    const { stored, next, titles } = inTransaction(db, 'read', () => {
      const stored = readListableSessions(db).filter((row) => !tasks.has(row.id));
      const listed = new Set(stored.map((row) => row.id));
      const gone = cached.filter((row) => !listed.has(row.id)).map((row) => row.id);
      const next = new Map(readContinuations(db, gone).map((row) => [row.id, row]));
      const untitled = stored.filter((row) => !row.title && !ownTitle(row.id));
      const firstMessage = firstUserMessages(db);
      const titles = new Map(
        untitled.map(({ id }) => {
          // A conversation that went on in a new session keeps the name under which the user knows it.
          const before = next.get(id);
          const inherited = before?.same ? ownTitle(before.origin) : undefined;
          return [id, inherited ?? generateTitle(firstMessage(id), newConversationTitle())];
        }),
      );
      return { stored, next, titles };
    });
    return stored.map((row) => {
      const title = row.title || ownTitle(row.id) || titles.get(row.id) || newConversationTitle();
      const contextFolder = row.folder ?? inheritFolder(row.id, next.get(row.id)?.folder, profile);
      return {
        id: row.id,
        title,
        startedAt: row.startedAt,
        ...(row.lastActivityAt !== null && { lastActivityAt: row.lastActivityAt }),
        ...sessionOrigin(row.source, row.initiator),
        messageCount: row.messageCount,
        model: row.model || known.get(row.id)?.model || '',
        contextFolder,
      };
    });
  }

  return { syncSessionCache };
}

/** The folder, once it is bound to the session as well. */
function inheritFolder(sessionId: string, folder: string | null | undefined, profile?: string): string | null {
  if (!folder) return null;
  try {
    setSessionContextFolder(sessionId, folder, profile);
    return folder;
  } catch {
    return null; // The engine is writing, or a deletion holds the folder.
  }
}
