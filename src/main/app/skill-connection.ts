import type { ConnectionConfig } from '../../shared/engine/connection.ts';

interface Connections {
  getConnectionConfig(): ConnectionConfig;
  getPublicConnectionConfig(): { identityRevision: string };
}

/**
 * The connection that a change of skills may use. The page gives the revision that it read together with its list, so
 * that what was prepared for one engine never happens to another.
 */
export function skillConnection(connections: Connections, revision?: string): ConnectionConfig {
  const config = connections.getConnectionConfig();
  const changed = revision !== undefined && revision !== connections.getPublicConnectionConfig().identityRevision;
  const unproven = config.mode === 'ssh' && (!revision || !config.ssh.host);
  if (config.mode === 'remote' || changed || unproven) throw new Error('skill-connection-changed');
  return config;
}
