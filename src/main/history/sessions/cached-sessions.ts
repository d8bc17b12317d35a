import type { PreparedPrompt } from '../../../shared/history/items.ts';
import {
  type CachedSession,
  type FollowedSession,
  matchesSessionListScope,
  type SessionListScope,
} from '../../../shared/history/sessions.ts';
import { loadProfileSessionBackgroundTaskIds } from '../overlays/index.ts';
import { getDbConnection, hasStore } from '../store.ts';
import { WATCHED_PATIENCE_MS, whenStoreIsFree } from '../when-free.ts';
import { readCache } from './cache-file.ts';
import { latestSegment } from './lineage.ts';
import { wholeCount } from './list.ts';
import { createSessionSync } from './sync.ts';
import { generateTitle } from './title.ts';

/** The lists of conversations as the sidebar and the sessions page read them. */
export function createCachedSessions(newConversationTitle: () => string) {
  const { syncSessionCache } = createSessionSync(newConversationTitle);

  async function listCachedSessions(limit = 50, offset = 0, profile?: string, scope?: SessionListScope) {
    const { sessions } = await readCache(profile);
    const tasks = loadProfileSessionBackgroundTaskIds(profile);
    // Looks no further than to the end of the page.
    return sessions
      .values()
      .filter((row) => !tasks.has(row.id) && matchesSessionListScope(row, scope))
      .drop(wholeCount(offset))
      .take(wholeCount(limit))
      .toArray();
  }

  /** The list as the engine's store has it now. Fails rather than give an old list, or an empty one, for that. */
  async function syncedSessions(profile: string, scope?: SessionListScope, limit = Number.POSITIVE_INFINITY) {
    const reading = await syncSessionCache(profile);
    const rows = await listCachedSessions(limit, 0, profile, scope);
    if (reading === 'failed' || (reading === 'damaged' && rows.length === 0)) throw new Error('history-unreadable');
    return rows;
  }

  /** The conversations that these sessions belong to, wherever they stand in the list. */
  async function followSessions(sessionIds: readonly string[], profile: string): Promise<FollowedSession[]> {
    const db = getDbConnection(true, profile);
    const latest = db ? latestSegment(db) : String;
    const wanted = new Map(sessionIds.map((id) => [id, latest(id)]));
    const ids = new Set([...wanted].flat());
    const cache = await readCache(profile);
    // The engine makes conversations by itself, too, as for a scheduled task.
    const isBehind = [...wanted.values()].some((wantedId) => !cache.sessions.some(({ id }) => id === wantedId));
    if (isBehind) await syncSessionCache(profile);
    const rows = new Map(cache.sessions.filter((row) => ids.has(row.id)).map((row) => [row.id, row]));
    return [...wanted].flatMap(([askedId, id]) => {
      // A store that is written to can't be listed anew, and the list then still has the earlier session.
      const session = rows.get(id) ?? rows.get(askedId);
      return session ? [{ askedId, session }] : [];
    });
  }

  /** Renames a conversation in the engine's store and in the lists. When the store refuses, neither changes. */
  async function updateSessionTitle(sessionId: string, title: string, profile: string): Promise<void> {
    let latest = sessionId;
    if (hasStore(profile)) {
      await whenStoreIsFree(profile, WATCHED_PATIENCE_MS, (db) => {
        latest = latestSegment(db)(sessionId);
        db.prepare('UPDATE sessions SET title = ? WHERE id = ?').run(title, latest);
      });
    }
    const cache = await readCache(profile);
    const renamed = (row: CachedSession) => (row.id === sessionId || row.id === latest ? { ...row, title } : row);
    cache.replace(cache.sessions.map(renamed));
  }

  /** The list may have been quicker than the record of what was typed, and so named the conversation after the prompt. */
  async function nameAfterTypedWords(sessionId: string, { prompt, typed }: PreparedPrompt, profile: string) {
    await syncSessionCache(profile);
    const cache = await readCache(profile);
    const isNamedAfterPrompt = ({ id, title }: CachedSession) =>
      id === sessionId && title === generateTitle(prompt, '');
    if (!cache.sessions.some(isNamedAfterPrompt)) return;
    const renamed = (row: CachedSession) =>
      isNamedAfterPrompt(row) ? { ...row, title: generateTitle(typed, row.title) } : row;
    cache.replace(cache.sessions.map(renamed));
  }

  /** Out of the file too, since a title is made of what the user wrote. */
  async function removeSessionsFromCache(sessionIds: readonly string[], profile: string): Promise<void> {
    const cache = await readCache(profile);
    const ids = new Set(sessionIds);
    cache.replace(cache.sessions.filter((row) => !ids.has(row.id)));
    await cache.flush();
  }

  return {
    followSessions,
    listCachedSessions,
    nameAfterTypedWords,
    removeSessionsFromCache,
    syncedSessions,
    updateSessionTitle,
  };
}
