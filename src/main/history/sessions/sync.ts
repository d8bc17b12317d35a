import type { CachedSession } from '../../../shared/history-sessions.ts';
import { setSessionContextFolder } from '../folders/index.ts';
import { loadProfileSessionBackgroundTaskIds } from '../overlays/index.ts';
import { getDbConnection, inTransaction, type Store } from '../store.ts';
import type { SessionCache } from './cache-file.ts';
import {
  type Continuation,
  firstUserMessages,
  readContinuations,
  readListableSessions,
  type StoredSession,
  sessionOrigin,
} from './stored-sessions.ts';
import { generateTitle } from './title.ts';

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
    // One view of the store for all queries, so that a row missing from the first is really gone.
    const { stored, next, titles } = inTransaction(db, 'read', () => {
      const stored = readListableSessions(db).filter((row) => !tasks.has(row.id));
      const listed = new Set(stored.map((row) => row.id));
      const gone = cached.filter((row) => !listed.has(row.id)).map((row) => row.id);
      const next = new Map(readContinuations(db, gone).map((row) => [row.id, row]));
      const untitled = stored.filter((row) => !row.title && !known.get(row.id)?.title);
      const firstMessage = firstUserMessages(db);
      const titles = new Map(untitled.map((row) => [row.id, titleOf(row, next, known, firstMessage)]));
      return { stored, next, titles };
    });
    return stored.map((row) => {
      const title = row.title || known.get(row.id)?.title || titles.get(row.id) || newConversationTitle();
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

  /** A conversation that went on in a new session keeps the name under which the user knows it. */
  function titleOf(
    row: StoredSession,
    next: ReadonlyMap<string, Continuation>,
    known: ReadonlyMap<string, CachedSession>,
    firstMessage: (sessionId: string) => string,
  ): string {
    const before = next.get(row.id);
    const inherited = before?.same ? known.get(before.origin)?.title : undefined;
    return inherited || generateTitle(firstMessage(row.id), newConversationTitle());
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
