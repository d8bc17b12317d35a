/*
 * Answers the history channels for an engine reached over HTTP. Handlers look up the target from
 * the profile when they are called, fetch rows from the engine or through the snapshots, and then
 * lay over them what this computer knows: claims, typed names, hidden background tasks and local
 * overlays. The readers share one search controller, one follower and one picture keeper for as
 * long as the handlers live. Deletion runs through a target fixed at its start, which can tell
 * whether the connection has changed since.
 */
import type { historyChannels } from '../../../../bridge/channels/history.ts';
import type { Handlers } from '../../../../bridge/index.ts';
import type { HistorySlice } from '../../../../shared/history/items.ts';
import {
  type CachedSession,
  isSessionSearchScope,
  matchesSessionListScope,
  type SessionListScope,
} from '../../../../shared/history/sessions.ts';
import { getConnectionConfig } from '../../../engine-files/index.ts';
import {
  applySessionLocalOverlays,
  clearDeletedHttpSessionContextFolders,
  forgetBegunHere,
  getSessionMessageContentPage,
  httpSessionFolderScope,
  loadProfileSessionBackgroundTaskIds,
  namesAfterTypedWords,
  readHttpSessionContextFolders,
  remoteHistoryContentSource,
} from '../../../history/index.ts';
import { createRemoteDeletion, type DeletionTarget } from '../../deletion.ts';
import { RemoteRequestError } from '../../failure.ts';
import { createPictureKeeper } from '../../prompt-images.ts';
import { filterVisibleSessionSearch, listVisibleSessionPage } from '../../visible.ts';
import { type HttpTarget, httpTarget } from '../target.ts';
import { claimerFor, createBegunFollower } from './begun-here.ts';
import { commitHttpSessionDeletion, previewHttpSessionDeletion, type RemoteSessionDeletionPlan } from './deletion.ts';
import { remoteEarlierSessions } from './lineage.ts';
import { remoteFollowSessions, remoteIsFinishedHistory, remoteListSessions } from './list.ts';
import { remoteGetSessionMessageContentPage, remoteGetSessionMessages } from './messages.ts';
import { remoteSearchSessions } from './search.ts';
import type { RemoteSnapshots } from './snapshots.ts';

/**
 * The names are fetched once here, and the returned function is then applied to each row of a
 * list.
 */
function namedAfterTyped(profile: string): <Row extends Pick<CachedSession, 'id' | 'title'>>(row: Row) => Row {
  const nameAfterTyped = namesAfterTypedWords(profile);
  return (row) => ({ ...row, title: nameAfterTyped(row.id, row.title) });
}

/**
 * Returns a function, not a set, so the ids are loaded anew whenever the list helper asks for
 * them.
 */
const hiddenIn = (target: HttpTarget) => () => loadProfileSessionBackgroundTaskIds(target.profile);

/** The stored conversations of an engine that answers HTTP, in the records that the local store gives. */
function createSessionReaders(snapshots: RemoteSnapshots) {
  // Shared by all searches of these handlers, whatever their profile: a new one cancels the one
  // before.
  let searching = new AbortController();
  const followBegunHere = createBegunFollower();
  const keepPictures = createPictureKeeper();

  function listCached(target: HttpTarget, page: { limit?: number; offset?: number; scope?: SessionListScope }) {
    const { limit, offset, scope } = page;
    // Claims are read at this moment. One that is noted later doesn't show until the next call.
    const [claimed, named] = [claimerFor(target), namedAfterTyped(target.profile)];
    return listVisibleSessionPage(
      async (size, from) =>
        (await snapshots.remoteListCachedSessions(target, size, from)).map((row) => named(claimed(row.id, row))),
      {
        hidden: hiddenIn(target),
        limit,
        offset,
        defaultLimit: 50,
        // Sees rows that are already claimed, so a terminal row that began here is judged as
        // `desktop`, not by the source the engine gave it.
        inScope: (row) => matchesSessionListScope(row, scope),
      },
    );
  }

  async function readHistory(sessionId: string, profile?: string): Promise<HistorySlice> {
    const target = httpTarget(profile);
    const source = remoteHistoryContentSource(getConnectionConfig(), target.profile);
    // `undefined` stands for a session the engine doesn't know, which differs from an empty list
    // for one without messages; `isLost` below depends on that difference.
    const stored = await remoteGetSessionMessages(target, sessionId, source, keepPictures).catch((error) => {
      // Like the local store for a session that isn't written yet, or no longer.
      const isUnknown = error instanceof RemoteRequestError && error.statusCode === 404 && error.code === 'rejected';
      // An absent route says nothing about the session, so that 404 is passed on as a failure, as
      // are an unknown profile and a refused key.
      if (isUnknown && !error.routeAbsent) return undefined;
      throw error;
    });
    const items = applySessionLocalOverlays(sessionId, stored ?? [], target.profile);
    // Lost only if the engine doesn't know the session and the local overlays add nothing either.
    // Items that exist only here keep it from being reported as lost.
    return { items, ...(!stored && items.length === 0 && { isLost: true }) };
  }

  return {
    // Reads from the engine without the snapshots and keeps the engine's titles, unlike the cached
    // list, which also applies typed names and a scope.
    async 'list-sessions'(limit, offset, profile) {
      const target = httpTarget(profile);
      const page = { hidden: hiddenIn(target), limit, offset, defaultLimit: 30 };
      const claimed = claimerFor(target);
      return listVisibleSessionPage(
        async (size, from) => (await remoteListSessions(target, size, from)).map((row) => claimed(row.id, row)),
        page,
      );
    },
    'list-cached-sessions': async (limit, offset, profile, scope) =>
      listCached(httpTarget(profile), { limit, offset, scope }),
    async 'sync-session-cache'(profile, scope) {
      const target = httpTarget(profile);
      // Asks without a limit, because the follower takes each claimed id that isn't in this list
      // for one that may have gone on under another id.
      const all = await snapshots.remoteListCachedSessions(target, Infinity, 0, { refresh: true });
      // Has to finish before `listCached`, which reads the claims: a conversation that went from
      // `first` to `second` then appears as the desktop's in this same answer.
      await followBegunHere(target, new Set(all.map(({ id }) => id)));
      return listCached(target, { scope });
    },
    async 'follow-sessions'(ids, profile) {
      const target = httpTarget(profile);
      const [found, named] = [await remoteFollowSessions(target, ids), namedAfterTyped(target.profile)];
      return found.map(({ askedId, session }) => ({ askedId, session: named(session) }));
    },
    'update-session-title': async (id, title, profile) =>
      snapshots.remoteUpdateSessionTitle(httpTarget(profile), id, title),
    async 'search-sessions'(query, limit, profile, asked) {
      // The controller is replaced right after the abort; a search that took the old signal would
      // be cancelled before it began.
      searching.abort(new Error('search-superseded'));
      searching = new AbortController();
      const { signal } = searching;
      const target = httpTarget(profile);
      const scope = isSessionSearchScope(asked) ? asked : undefined;
      const claimed = claimerFor(target);
      /** Found among the terminal's, where the engine has them and the user doesn't look for them. */
      const elsewhere = new Set<string>();
      // Built on demand, because `elsewhere` fills up only while `search` runs. A set made here
      // would miss the claimed hits.
      const hidden = () => new Set([...loadProfileSessionBackgroundTaskIds(target.profile), ...elsewhere]);
      async function search(size: number) {
        const found = await remoteSearchSessions(target, { query, limit: size, scope, signal });
        const hits = found.map((hit) => claimed(hit.sessionId, hit));
        // With the scope `other` the engine can still return a conversation that began here, since
        // it files it under another source. Such hits stay in the result but their ids are marked
        // as hidden.
        for (const { sessionId, source } of hits)
          if (scope === 'other' && source === 'desktop') elsewhere.add(sessionId);
        return hits;
      }
      return filterVisibleSessionSearch(search, { hidden, limit, defaultLimit: 20 });
    },
    'get-session-messages': async (id, profile) => (await readHistory(id, profile)).items,
    // The engine gives a conversation only whole, so that is its one slice.
    'get-session-messages-slice': readHistory,
    async 'get-earlier-session-slice'(id, profile) {
      // Only the nearest earlier session is taken. Its id goes out with the slice, so the caller
      // can ask again from there; null means that there is none.
      const [sessionId] = await remoteEarlierSessions(httpTarget(profile), id);
      return sessionId ? { sessionId, ...(await readHistory(sessionId, profile)) } : null;
    },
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
    // Both are taken when the target is made. If the API key is edited afterwards, the text of a
    // fresh `httpTarget` differs and `current` turns false.
    const [sameContext, connection] = [captureContext(), JSON.stringify(target)];
    return {
      scope,
      // People edit the settings' file too, which raises no revision.
      current: () => sameContext() && JSON.stringify(httpTarget(target.profile)) === connection,
      preview: (ids) => previewHttpSessionDeletion(target, ids),
      commit: (ids, plan) => commitHttpSessionDeletion(target, ids, plan),
      folders: (ids) => new Map([...readHttpSessionContextFolders(ids, scope)].map(([id, folder]) => [id, [folder]])),
      // Clears what this computer holds about the deleted ids. A claim left behind would count as
      // missing from the list, and the follower would ask the engine about it.
      deleted(ids) {
        snapshots.forgetSessions(target, ids);
        clearDeletedHttpSessionContextFolders(ids, scope);
        forgetBegunHere(ids, target, target.profile);
      },
    };
  }

  // The finished check gets a target without a profile, because `remoteIsFinishedHistory` puts the
  // given one into the config itself.
  return {
    ...createSessionReaders(snapshots),
    'is-finished-history': (id, profile) => remoteIsFinishedHistory(httpTarget(), id, profile),
    ...createRemoteDeletion('http', deletionTarget),
  } satisfies Handlers<typeof historyChannels>;
}
