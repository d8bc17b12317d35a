/*
 * Turns a connection and a profile into the key under which a remote engine's folders are filed.
 * The parts that tell engines apart are checked and brought to one form, then hashed as JSON, so
 * equal engines get equal keys. Settings that can't name an engine throw.
 */
import { createHash } from 'node:crypto';
import type { ConnectionConfig, SshSettings } from '../../../shared/engine/connection.ts';
import { profileKey } from '../../profile-paths/index.ts';
import type { RemoteKind, SessionFolderScope } from './reservations.ts';

/** The remote engine that the application is connected to; nothing for the local one. */
export function remoteFolderTarget(
  connection: ConnectionConfig,
  profile?: string,
): { scope: SessionFolderScope; kind: RemoteKind } | undefined {
  if (connection.mode === 'ssh') return { scope: sshSessionFolderScope(connection.ssh, profile), kind: 'ssh' };
  if (connection.mode === 'remote') return { scope: httpSessionFolderScope(connection, profile), kind: 'http' };
  return undefined;
}

export function sshSessionFolderScope(ssh: SshSettings, profile?: string): SessionFolderScope {
  const name = profileKey(profile);
  const [host, username] = [ssh.host.trim(), ssh.username.trim()];
  // An unset port and 22 must give the same key.
  const port = ssh.port || 22;
  if (!host || !username || !Number.isInteger(port) || port < 1 || port > 65_535) throw unusable();
  // Order and types count in the hashed text, such as `["lab",22,"me",…]`: a port given as a
  // string would give another key.
  return scope(name, [host, port, username, name]);
}

export function httpSessionFolderScope(connection: ConnectionConfig, profile?: string): SessionFolderScope {
  const name = profileKey(profile);
  // `URL.parse` answers null for a text that is no URL, where the constructor would throw an error
  // of its own.
  const url = URL.parse(connection.remoteUrl);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) throw unusable();
  // Every transport but `auto` counts as `dashboard`, which `engineScope` relies on for its fixed
  // value.
  const service = connection.remoteChatTransport === 'auto' ? 'api-server' : 'dashboard';
  return scope(name, ['http', url.origin, service, name]);
}

// Files of earlier releases are found by this key, so its text must stay as it is.
const scope = (profile: string, identity: unknown[]): SessionFolderScope => ({
  key: createHash('sha256').update(JSON.stringify(identity)).digest('hex'),
  profile,
});

const unusable = () => new Error('session-deletion-ownership-unavailable');
