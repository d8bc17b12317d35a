import type { historyChannels } from '../../../../bridge/channels/history.ts';
import type { Handlers } from '../../../../bridge/index.ts';
import {
  isSessionSearchScope,
  matchesSessionListScope,
  type SessionListScope,
} from '../../../../shared/history/sessions.ts';
import { getConnectionConfig } from '../../../engine-files/index.ts';
import {
  applySessionLocalOverlays,
  clearDeletedHttpSessionContextFolders,
  getSessionMessageContentPage,
  httpSessionFolderScope,
  loadProfileSessionBackgroundTaskIds,
  readHttpSessionContextFolders,
  remoteHistoryContentSource,
} from '../../../history/index.ts';
import { createRemoteDeletion, type DeletionTarget } from '../../deletion.ts';
import { RemoteRequestError } from '../../failure.ts';
import { filterVisibleSessionSearch, listVisibleSessionPage } from '../../visible.ts';
import type { RemoteRequestConfig } from '../address.ts';
import { httpTarget } from '../target.ts';
import { commitHttpSessionDeletion, previewHttpSessionDeletion, type RemoteSessionDeletionPlan } from './deletion.ts';
import { remoteIsFinishedHistory, remoteListSessions } from './list.ts';
import { remoteGetSessionMessageContentPage, remoteGetSessionMessages } from './messages.ts';
import { remoteSearchSessions } from './search.ts';
import type { RemoteSnapshots } from './snapshots.ts';

type Target = RemoteRequestConfig & { profile: string };

const hiddenIn = (target: Target) => () => loadProfileSessionBackgroundTaskIds(target.profile);

/** The stored conversations of an engine that answers HTTP, in the records that the local store gives. */
function createSessionReaders(snapshots: RemoteSnapshots) {
  let searching = new AbortController();

  function listCached(
    target: Target,
    page: { limit?: number; offset?: number; scope?: SessionListScope; refresh?: boolean },
  ) {
    const { limit, offset, scope, refresh } = page;
    return listVisibleSessionPage(
      (size, from) => snapshots.remoteListCachedSessions(target, size, from, { refresh: refresh && from === 0 }),
      {
        hidden: hiddenIn(target),
        limit,
        offset,
        defaultLimit: 50,
        inScope: (row) => matchesSessionListScope(row, scope),
      },
    );
  }

  async function readHistory(sessionId: string, profile?: string) {
    const target = httpTarget(profile);
    const source = remoteHistoryContentSource(getConnectionConfig(), target.profile);
    const items = await remoteGetSessionMessages(target, sessionId, source).catch((error) => {
      // Like the local store for a session that isn't written yet, or no longer.
      const isUnknown = error instanceof RemoteRequestError && error.statusCode === 404 && error.code === 'rejected';
      if (isUnknown && !error.routeAbsent) return [];
      throw error;
    });
    return applySessionLocalOverlays(sessionId, items, target.profile);
  }

  return {
    async 'list-sessions'(limit, offset, profile) {
      const target = httpTarget(profile);
      const page = { hidden: hiddenIn(target), limit, offset, defaultLimit: 30 };
      return listVisibleSessionPage((size, from) => remoteListSessions(target, size, from), page);
    },
    'list-cached-sessions': async (limit, offset, profile, scope) =>
      listCached(httpTarget(profile), { limit, offset, scope }),
    'sync-session-cache': async (profile, scope) => listCached(httpTarget(profile), { scope, refresh: true }),
    'update-session-title': async (id, title, profile) =>
      snapshots.remoteUpdateSessionTitle(httpTarget(profile), id, title),
    async 'search-sessions'(query, limit, profile, asked) {
      searching.abort(new Error('search-superseded'));
      searching = new AbortController();
      const { signal } = searching;
      const target = httpTarget(profile);
      const scope = isSessionSearchScope(asked) ? asked : undefined;
      const page = { hidden: hiddenIn(target), limit, defaultLimit: 20 };
      return filterVisibleSessionSearch(
        (size) => remoteSearchSessions(target, { query, limit: size, scope, signal }),
        page,
      );
    },
    'get-session-messages': readHistory,
    // The engine gives a conversation only whole, so that is its one slice.
    'get-session-messages-slice': async (id, profile) => ({ items: await readHistory(id, profile) }),
    'get-session-message-content-page': (ref, offset) =>
      getSessionMessageContentPage(ref, offset, getConnectionConfig(), async ({ source, sessionId, messageId }) =>
        remoteGetSessionMessageContentPage(httpTarget(source.profile), sessionId, messageId, offset),
      ),
  } satisfies Handlers<typeof historyChannels>;
}

/** The conversations of an engine behind an address. */
export function createSessionHandlers(snapshots: RemoteSnapshots, captureContext: () => () => boolean) {
  function deletionTarget(profile?: string): DeletionTarget<RemoteSessionDeletionPlan> {
    const target = httpTarget(profile);
    const scope = httpSessionFolderScope(target, target.profile);
    const [sameContext, connection] = [captureContext(), JSON.stringify(target)];
    return {
      scope,
      // People edit the settings' file too, which raises no revision.
      current: () => sameContext() && JSON.stringify(httpTarget(target.profile)) === connection,
      preview: (ids) => previewHttpSessionDeletion(target, ids),
      commit: (ids, plan) => commitHttpSessionDeletion(target, ids, plan),
      folders: (ids) => new Map([...readHttpSessionContextFolders(ids, scope)].map(([id, folder]) => [id, [folder]])),
      deleted(ids) {
        snapshots.forgetSessions(target, ids);
        clearDeletedHttpSessionContextFolders(ids, scope);
      },
    };
  }

  return {
    ...createSessionReaders(snapshots),
    'is-finished-history': (id, profile) => remoteIsFinishedHistory(httpTarget(), id, profile),
    ...createRemoteDeletion('http', deletionTarget),
  } satisfies Handlers<typeof historyChannels>;
}
