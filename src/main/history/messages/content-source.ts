/*
 * Names the engine that a tool result was read from, and checks later that a connection still
 * leads there. The check builds a second source from the present connection, with the transport
 * and profile of the first, and compares the two. So whatever shapes a locator here has to shape
 * it the same way both times.
 */
import type { ConnectionConfig } from '../../../shared/engine/connection.ts';
import { normaliseRemoteUrl } from '../../../shared/engine/remote-url.ts';
import type { HistoryContentSource } from '../../../shared/history/items.ts';
import { profileKey } from '../../profile-paths/index.ts';

export const localHistoryContentSource = (profile?: string): HistoryContentSource => ({
  transport: 'local',
  profile: profileKey(profile),
  locator: 'local',
});

export function remoteHistoryContentSource(connection: ConnectionConfig, profile?: string): HistoryContentSource {
  if (connection.mode !== 'remote') throw new Error('Remote history content needs a remote connection.');
  // Kept in its normalised form, since `isCurrent` compares locators as plain strings.
  const locator = normaliseRemoteUrl(connection.remoteUrl);
  if (!locator) throw new Error('Remote history content needs the address of an engine.');
  return { transport: 'remote', profile: profileKey(profile), locator };
}

export function sshHistoryContentSource(
  connection: ConnectionConfig,
  profile: string | undefined,
  transport: 'ssh-legacy',
): HistoryContentSource {
  if (connection.mode !== 'ssh') throw new Error('SSH history content needs an SSH connection.');
  const { username, host, port } = connection.ssh;
  // With " ann " on "box" and port 22 this gives "ann@box:22"; blanks around the name or host
  // don't count as another engine.
  return { transport, profile: profileKey(profile), locator: `${username.trim()}@${host.trim()}:${port}` };
}

/** Refuses a reference that was made for another engine: the same ids may mean something else there. */
export function assertHistoryContentSourceCurrent(source: HistoryContentSource, connection: ConnectionConfig): void {
  if (!isCurrent(source, connection)) throw new Error('History content source changed; reopen the session.');
}

function isCurrent(source: HistoryContentSource, connection: ConnectionConfig): boolean {
  try {
    // Throws when the connection's mode no longer fits the transport, which counts as not current.
    const now = sourceNow(source, connection);
    return now.profile === source.profile && now.locator === source.locator;
  } catch {
    return false; // The connection has no such engine any more.
  }
}

function sourceNow({ transport, profile }: HistoryContentSource, connection: ConnectionConfig): HistoryContentSource {
  // The connection plays no part for a local source; its profile alone is compared.
  if (transport === 'local') return localHistoryContentSource(profile);
  if (transport === 'remote') return remoteHistoryContentSource(connection, profile);
  return sshHistoryContentSource(connection, profile, transport);
}
