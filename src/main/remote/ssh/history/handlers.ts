/**
 * The conversations of an SSH host. Only a rename needs a gateway there.
 *
 * - Small Python programs run the SQL of `main/history/sql`, and only pick and cut rows.
 * - A deletion without a clear answer keeps its sessions held until the next start.
 */
import type { historyChannels } from '../../../../bridge/channels/history.ts';
import type { Handlers } from '../../../../bridge/index.ts';
import { SSH_HISTORY_UNAVAILABLE } from '../../../../shared/engine/remote-failure.ts';
import { isSessionSearchScope } from '../../../../shared/history/sessions.ts';
import { getConnectionConfig } from '../../../engine-files/index.ts';
import {
  getSessionMessageContentPage,
  loadProfileSessionBackgroundTaskIds,
  readSshSessionContextFolders,
  sshHistoryContentSource,
  sshSessionFolderScope,
} from '../../../history/index.ts';
import { profileKey } from '../../../profile-paths/index.ts';
import { createRemoteDeletion, type DeletionTarget } from '../../deletion.ts';
import { sessionPath } from '../../http/address.ts';
import { remoteRequestJson } from '../../http/request.ts';
import { createPictureKeeper } from '../../prompt-images.ts';
import { filterVisibleSessionSearch } from '../../visible.ts';
import { sshHost } from '../current.ts';
import { withSshDashboardSessions } from '../roads.ts';
import type { SshArchive } from './archive.ts';
import { type SshSessionDeletionPlan, sshCommitSessionDeletion, sshReadSessionDeletionPlan } from './deletion.ts';
import { sshIsFinishedHistory } from './finished.ts';
import { sshFollowSessions, sshListCachedSessions, sshListSessions } from './list.ts';
import { type MessagesRequest, sshGetSessionMessages } from './messages.ts';
import { sshSearchSessions } from './search.ts';
import { sshGetSessionMessageContentPage } from './tool-content.ts';

/**
 * The conversations on an SSH host, read from its stores: no gateway has to run for it. `captureContext` gives a test that
 * holds as long as the data root and the connection stay what they are.
 */
export function createSshHistoryHandlers(captureContext: () => () => boolean) {
  const keepPictures = createPictureKeeper();

  /** Every failure is one code, and so is an answer that belongs to a former connection. */
  async function readSshHistory<Result>(
    name: string | undefined,
    read: (archive: SshArchive) => Promise<Result>,
  ): Promise<Result> {
    const [profile, current] = [profileKey(name), captureContext()];
    try {
      if (current()) {
        const result = await read({ line: sshHost().line, profile });
        if (current()) return result;
      }
    } catch (error) {
      console.warn('[ssh-history] not read:', (error as Error).message);
    }
    throw new Error(SSH_HISTORY_UNAVAILABLE);
  }

  const readMessages = (profile: string | undefined, request: Omit<MessagesRequest, 'source'>) =>
    readSshHistory(profile, (archive) => {
      const source = sshHistoryContentSource(getConnectionConfig(), profile, 'ssh-legacy');
      return sshGetSessionMessages(archive, { ...request, source }, keepPictures);
    });

  function deletionTarget(profile?: string): DeletionTarget<SshSessionDeletionPlan> {
    const { ssh } = getConnectionConfig();
    const scope = sshSessionFolderScope(ssh, profile);
    const archive = { line: sshHost().line, profile: scope.profile };
    const sameContext = captureContext();
    // People edit the settings' file too, which raises no revision.
    const current = () => sameContext() && JSON.stringify(getConnectionConfig().ssh) === JSON.stringify(ssh);
    return {
      scope,
      current,
      preview: (ids) => sshReadSessionDeletionPlan(archive, ids),
      commit: (ids, plan) => sshCommitSessionDeletion(archive, ids, plan, current),
      folders: (ids) => readSshSessionContextFolders(ids, scope),
    };
  }

  return {
    'list-sessions': (limit, offset, profile) =>
      readSshHistory(profile, (archive) => sshListSessions(archive, { limit: limit ?? 30, offset })),
    'list-cached-sessions': (limit, offset, profile, scope) =>
      readSshHistory(profile, (archive) => sshListCachedSessions(archive, { limit: limit ?? 50, offset, scope })),
    // Nothing is cached, so there is nothing to bring up to date.
    'sync-session-cache': (profile, scope, limit) =>
      readSshHistory(profile, (archive) => sshListCachedSessions(archive, { limit: limit ?? 50, scope })),
    'follow-sessions': (ids, profile) => readSshHistory(profile, (archive) => sshFollowSessions(archive, ids)),
    'search-sessions': (query, limit, profile, scope) =>
      readSshHistory(profile, (archive) =>
        filterVisibleSessionSearch(
          (size) => sshSearchSessions(archive, query ?? '', size, isSessionSearchScope(scope) ? scope : undefined),
          { hidden: () => loadProfileSessionBackgroundTaskIds(archive.profile), limit, defaultLimit: 20 },
        ),
      ),
    'get-session-messages': async (sessionId, profile) => (await readMessages(profile, { sessionId })).items,
    'get-session-messages-slice': (sessionId, profile, from) =>
      readMessages(profile, { sessionId, sliced: true, from }),
    async 'get-earlier-session-slice'(id, profile, from) {
      const slice = await readMessages(profile, { sessionId: id, before: true, sliced: true, from });
      return slice.sessionId ? { ...slice, sessionId: slice.sessionId } : null;
    },
    'get-session-message-content-page': (ref, offset) =>
      getSessionMessageContentPage(ref, offset, getConnectionConfig(), ({ source, sessionId, messageId }) => {
        if (source.transport !== 'ssh-legacy') throw new Error('Unsupported history content transport.');
        return readSshHistory(source.profile, (archive) =>
          sshGetSessionMessageContentPage(archive, sessionId, messageId, offset),
        );
      }),
    // Only the legacy road needs to know.
    'is-finished-history': (id, profile) =>
      getConnectionConfig().sshChatTransport === 'legacy' && sshIsFinishedHistory(sshHost().line, id, profile),
    'update-session-title': (id, title, profile) =>
      withSshDashboardSessions(profile, async (target) => {
        await remoteRequestJson(target, sessionPath(id), { method: 'PATCH', body: { title } });
      }),
    ...createRemoteDeletion('ssh', deletionTarget),
  } satisfies Handlers<typeof historyChannels>;
}
