import {
  type CachedSession,
  matchesSessionListScope,
  type SessionListScope,
} from '../../../shared/history/sessions.ts';
import { loadProfileSessionBackgroundTaskIds } from '../overlays/index.ts';
import { getDbConnection, hasStore } from '../store.ts';
import { createSessionCacheFile } from './cache-file.ts';
import { wholeCount } from './list.ts';
import { createSessionSync } from './sync.ts';

/** The lists of conversations as the sidebar and the sessions page read them. */
export function createCachedSessions(newConversationTitle: () => string) {
  const file = createSessionCacheFile();

  const { syncSessionCache } = createSessionSync(file, newConversationTitle);

  function listCachedSessions(limit = 50, offset = 0, profile?: string, scope?: SessionListScope): CachedSession[] {
    const tasks = loadProfileSessionBackgroundTaskIds(profile);
    const { sessions } = file.readCache(profile);
    // Looks no further than to the end of the page.
    return sessions
      .values()
      .filter((row) => !tasks.has(row.id) && matchesSessionListScope(row, scope))
      .drop(wholeCount(offset))
      .take(wholeCount(limit))
      .toArray();
  }

  /** The list as the engine's store has it now. */
  async function syncedSessions(profile?: string, scope?: SessionListScope, limit = Number.POSITIVE_INFINITY) {
    await syncSessionCache(profile);
    return listCachedSessions(limit, 0, profile, scope);
  }

  /** Renames a conversation in the engine's store and in the lists. When the store refuses, neither changes. */
  function updateSessionTitle(sessionId: string, title: string, profile?: string): void {
    const db = getDbConnection(false, profile);
    if (db) db.prepare('UPDATE sessions SET title = ? WHERE id = ?').run(title, sessionId);
    else if (hasStore(profile)) throw new Error('session-store-unavailable');
    changeRows(profile, [sessionId], (row) => [{ ...row, title }]);
  }

  const removeSessionsFromCache = (sessionIds: readonly string[], profile?: string): void =>
    changeRows(profile, sessionIds, () => []);

  function changeRows(
    profile: string | undefined,
    sessionIds: readonly string[],
    change: (row: CachedSession) => CachedSession[],
  ): void {
    const cache = file.readCache(profile);
    const ids = new Set(sessionIds);
    if (!cache.sessions.some((row) => ids.has(row.id))) return;
    const sessions = cache.sessions.flatMap((row) => (ids.has(row.id) ? change(row) : [row]));
    file.writeCache({ ...cache, sessions }, profile);
  }

  return { listCachedSessions, removeSessionsFromCache, syncedSessions, updateSessionTitle };
}
