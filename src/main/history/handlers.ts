/*
 * Answers the history requests of the page by joining the modules for lists, messages, overlays,
 * folders and deletion. The answers come in two groups: `local` works on the engine's store on
 * this computer, while `everywhere` also serves when the engine runs elsewhere. The connection is
 * asked for at each call that depends on it, so a change of engine takes effect without building
 * the handlers anew. The session cache is the state they share: a sync fills it, renames and typed
 * words change it, and deletion takes sessions out of it.
 */
import type { historyChannels } from '../../bridge/channels/history.ts';
import type { Served } from '../../bridge/index.ts';
import type { ConnectionConfig } from '../../shared/engine/connection.ts';
import { isSessionSearchScope } from '../../shared/history/sessions.ts';
import { t } from '../../shared/i18n/index.ts';
import { getConnectionConfig } from '../engine-files/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import { createLocalDeletion, finishDeletions } from './deletion/index.ts';
import { getEarlierSessionSlice } from './earlier.ts';
import {
  getRecentSessionContextFolders,
  getRecentTargetFolders,
  getSessionContextFolder,
  getTargetSessionContextFolder,
  remoteFolderTarget,
  setSessionContextFolder,
  setTargetSessionContextFolder,
} from './folders/index.ts';
import {
  getSessionMessageContentPage,
  getSessionMessages,
  getSessionMessagesSlice,
  isFinishedLocalHistory,
} from './messages/index.ts';
import {
  getProfileSessionBackgroundTaskState,
  persistSessionBackgroundExchange,
  persistSessionBackgroundTaskOwnership,
  persistSessionContinuation,
  persistSessionLocalError,
  persistTypedWords,
  persistTypedWordsWithoutStore,
  withdrawSessionLocalErrors,
} from './overlays/index.ts';
import { createCachedSessions, createSessionSearch, listSessions } from './sessions/index.ts';
import type { Store } from './store.ts';
import { keepInStore } from './when-free.ts';

interface HistoryDeps {
  getAppLocale(): string;
  /** Gives a test that holds as long as the data root stays what it is now. */
  captureDeletionContext(): () => boolean;
  /**
   * Optional: without it the handlers use `getConnectionConfig` from engine-files.
   */
  getConnectionConfig?(): ConnectionConfig;
}

/** Answers the page's channels for stored conversations. A call without a profile is about the active one. */
export function createHistoryHandlers(deps: HistoryDeps): Served<typeof historyChannels> {
  const connection = deps.getConnectionConfig ?? getConnectionConfig;
  const named = profileOrActive;
  // Given as a function, so the locale is looked up when a nameless conversation needs its title,
  // not once at the start.
  const cached = createCachedSessions(() => t('sessions.newConversation', deps.getAppLocale()));
  const { searchSessions } = createSessionSearch();
  // Deletion gets the cache's own remover, so that what leaves the store leaves the list too.
  // Hence `cached` has to exist first.
  const deletion = createLocalDeletion(cached.removeSessionsFromCache);

  /** A preview is spent once the connection has changed. */
  function captureContext(): () => boolean {
    const isSameRoot = deps.captureDeletionContext();
    // Kept as text and not as the object, so that a connection changed in place is noticed as
    // well. One differing field is enough to make the returned test false.
    const engine = JSON.stringify(connection());
    return () => isSameRoot() && JSON.stringify(connection()) === engine;
  }

  /** Only a machine that drives an engine elsewhere may do without a store. */
  async function keepWithConversation(profile: string, write: (db: Store) => void): Promise<true> {
    const isKept = await keepInStore(profile, write);
    // A false from `keepInStore` means that nothing was written. In local mode the page has to
    // hear of it; in another mode the call still answers true.
    if (!isKept && connection().mode === 'local') throw new Error('session-store-unavailable');
    return true;
  }

  // `is-finished-history` stands in both groups: the local one asks the store, the other says no,
  // since an engine elsewhere keeps its history out of reach.
  return {
    local: {
      'list-sessions': (limit, offset, profile) => listSessions(limit, offset, named(profile)),
      'list-cached-sessions': (limit, offset, profile, scope) =>
        cached.listCachedSessions(limit, offset, named(profile), scope),
      'sync-session-cache': (profile, scope, limit) => {
        // Deletions left unfinished are taken up before the list is read, so looking at the list
        // is also what retries them.
        finishDeletions(named(profile));
        return cached.syncedSessions(named(profile), scope, limit);
      },
      'follow-sessions': (ids, profile) => cached.followSessions(ids, named(profile)),
      'update-session-title': (id, title, profile) => cached.updateSessionTitle(id, title, named(profile)),
      'search-sessions': (query, limit, profile, scope) =>
        searchSessions(query, limit, named(profile), isSessionSearchScope(scope) ? scope : undefined),
      'get-session-messages': (id, profile) => getSessionMessages(id, named(profile)),
      'get-session-messages-slice': (id, profile, from) => getSessionMessagesSlice(id, named(profile), from),
      'get-earlier-session-slice': (id, profile, from) => getEarlierSessionSlice(id, named(profile), from),
      'get-session-deletion-ownership': (ids, profile) => deletion.localSessionDeletionOwnership(ids, named(profile)),
      'preview-session-deletion': (ids, profile) =>
        deletion.previewLocalSessionDeletion(ids, named(profile), captureContext()),
      'delete-session': async (id, profile, token) => {
        // The braces drop the counts that `delete-sessions` returns; this channel answers with
        // nothing.
        await deletion.deleteSessions([id], named(profile), token);
      },
      'delete-sessions': (ids, profile, token) => deletion.deleteSessions(ids, named(profile), token),
      'is-finished-history': isFinishedLocalHistory,
    },
    everywhere: {
      'get-session-message-content-page': (ref, offset) => getSessionMessageContentPage(ref, offset, connection()),
      'is-finished-history': () => false,

      // What the application adds to a conversation is kept on this machine, wherever the engine runs.
      'record-session-continuation': (id, items, profile) =>
        keepWithConversation(named(profile), (db) => persistSessionContinuation(db, id, items)),
      'record-session-local-error': (id, record, profile) =>
        keepWithConversation(named(profile), (db) => persistSessionLocalError(db, id, record)),
      'withdraw-session-local-errors': (id, prompts, since, profile) =>
        keepInStore(named(profile), (db) => withdrawSessionLocalErrors(db, id, prompts, since)),
      'record-typed-words': async (id, words, profile) => {
        // Three outcomes: with an engine elsewhere and no store, the words go to a place that
        // needs none; in local mode a missing store is an error; and only a local write that
        // succeeded renames the conversation in the cache.
        const isKept = await keepInStore(named(profile), (db) => persistTypedWords(db, id, words));
        if (connection().mode !== 'local') {
          if (!isKept) persistTypedWordsWithoutStore(named(profile), id, words);
        } else if (!isKept) throw new Error('session-store-unavailable');
        else await cached.nameAfterTypedWords(id, words, named(profile));
      },
      'record-session-background-exchange': (id, exchange, profile) =>
        persistSessionBackgroundExchange(id, exchange, named(profile)),
      'record-session-background-task': (id, taskId, question, profile) =>
        persistSessionBackgroundTaskOwnership(id, taskId, question, named(profile)),
      'get-session-background-task-state': (taskId, profile) =>
        getProfileSessionBackgroundTaskState(taskId, named(profile)),
      'get-session-context-folder': (id, profile) => {
        const target = remoteFolderTarget(connection(), profile);
        return target
          ? getTargetSessionContextFolder(id, target.scope, target.kind)
          : getSessionContextFolder(id, named(profile));
      },
      'set-session-context-folder': async (id, folder, profile): Promise<true> => {
        const target = remoteFolderTarget(connection(), profile);
        // Reading may leave the profile out, but writing for a remote target may not: the folder
        // would otherwise be bound without the caller having said whose it is.
        if (target && !profile) throw new Error('session-deletion-ownership-unavailable');
        if (target) setTargetSessionContextFolder(id, folder, target.scope, target.kind);
        else await setSessionContextFolder(id, folder, named(profile));
        return true;
      },
      'list-recent-session-context-folders': async (limit, profile) => {
        const own = named(profile);
        const target = remoteFolderTarget(connection(), own);
        // Without a remote target the folders are drawn from the first 100 conversations of the
        // cached list; `limit` counts folders, not conversations.
        return target
          ? getRecentTargetFolders(limit, target.scope, target.kind)
          : getRecentSessionContextFolders(limit, await cached.listCachedSessions(100, 0, own), own);
      },
    },
  };
}
