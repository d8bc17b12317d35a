/*
 * Answers the history channels for a host reached over SSH by handing the gateway's target to the
 * same readers and deletion calls that serve HTTP. Reads and deletions share one snapshot store,
 * so a committed deletion also drops what was remembered of its sessions.
 */
import type { historyChannels } from '../../../bridge/channels/history.ts';
import type { Handlers } from '../../../bridge/index.ts';
import { getConnectionConfig, profileKey } from '../../engine-files/index.ts';
import { readSshSessionContextFolders, sshHistoryContentSource, sshSessionFolderScope } from '../../history/index.ts';
import { createRemoteDeletion, type DeletionTarget } from '../deletion.ts';
import {
  commitHttpSessionDeletion,
  previewHttpSessionDeletion,
  type RemoteSessionDeletionPlan,
} from '../http/sessions/deletion.ts';
import { createSessionReaders } from '../http/sessions/handlers.ts';
import { createRemoteSnapshots } from '../http/sessions/snapshots.ts';
import { sshHost } from './current.ts';

/** The conversations on an SSH host, as each profile's gateway tells them through its forwarding. */
export function createSshSessionHandlers(captureContext: () => () => boolean) {
  const snapshots = createRemoteSnapshots();

  function deletionTarget(profile?: string): DeletionTarget<RemoteSessionDeletionPlan> {
    const [{ gateways }, { ssh }] = [sshHost(), getConnectionConfig()];
    const scope = sshSessionFolderScope(ssh, profileKey(profile));
    const sameContext = captureContext();
    return {
      scope,
      // The SSH settings are compared as text, since a fresh read may be another object with equal
      // content. An edit to them after the target was made ends its validity, even if the captured
      // context still agrees.
      current: () => sameContext() && JSON.stringify(getConnectionConfig().ssh) === JSON.stringify(ssh),
      preview: async (ids) => previewHttpSessionDeletion(await gateways.target(profile), ids),
      async commit(ids, plan) {
        // Asked for anew rather than kept from the preview; the same target then says whose
        // snapshots to forget.
        const target = await gateways.target(profile);
        await commitHttpSessionDeletion(target, ids, plan);
        // Reached only when the commit succeeded: a failed one throws first and leaves the
        // snapshots in place.
        snapshots.forgetSessions(
          target,
          plan.rows.map((row) => row.segment_id),
        );
      },
      folders: (ids) => readSshSessionContextFolders(ids, scope),
    };
  }

  return {
    ...createSessionReaders(snapshots, {
      target: (profile) => sshHost().gateways.target(profile),
      source: (profile) => sshHistoryContentSource(getConnectionConfig(), profile, 'ssh-legacy'),
    }),
    // Only the legacy road needs to know.
    'is-finished-history': () => false,
    ...createRemoteDeletion('ssh', deletionTarget),
  } satisfies Handlers<typeof historyChannels>;
}
