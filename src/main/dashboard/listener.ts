import { once } from 'node:events';
import { connect } from 'node:net';
import { gatewayOwnershipProbe } from '../processes/index.ts';
import type { ManagedDashboard } from './registry.ts';
import { readWindowsDashboardRuntime } from './windows-server.ts';

/**
 * Rejects unless the port's only listener is the server that was started. Everybody on this machine can read the port
 * from the list of processes and take it first, so nothing is sent there before this has resolved.
 */
export async function proveListener({
  proc,
  connection: { port = 0 },
  launcherIdentity,
}: Pick<ManagedDashboard, 'proc' | 'connection' | 'launcherIdentity'>): Promise<void> {
  // Costs less than looking for the listener, and mostly there is none yet.
  const knock = connect(port, '127.0.0.1');
  await once(knock, 'connect').finally(() => knock.destroy());

  if (launcherIdentity) {
    const server = await readWindowsDashboardRuntime(launcherIdentity, port, gatewayOwnershipProbe);
    launcherIdentity.startTime ??= server?.launcherStartTime;
    if (server) return;
  } else {
    const listeners = await gatewayOwnershipProbe.getListeningPids(port, proc.pid);
    if (listeners?.length === 1 && listeners[0] === proc.pid) return;
  }
  throw new Error('its port is held by another program');
}
