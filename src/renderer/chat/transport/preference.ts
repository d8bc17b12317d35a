import type { ConnectionMode, RemoteChatTransport } from '../../../shared/engine/connection.ts';

/** Whether a chat goes over the dashboard; false until the connection's settings have been read. */
export function dashboardChatEnabledForConnection(
  settingsLoaded: boolean,
  mode: ConnectionMode,
  preference: RemoteChatTransport,
): boolean {
  return settingsLoaded && preference !== 'legacy' && ['local', 'remote', 'ssh'].includes(mode);
}
