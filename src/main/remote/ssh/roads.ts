import { getConnectionConfig } from '../../engine-files/index.ts';
import { RemoteError, shouldUseLegacyRemoteFallback } from '../failure.ts';
import { sshHost } from './current.ts';
import type { SshTarget } from './gateway.ts';

/** Asks the profile's gateway, or works on the host's files, as the connection's preference says. */
export async function withSshDashboardSessions<Result>(
  profile: string | undefined,
  dashboardOperation: (target: SshTarget) => Promise<Result>,
  legacyOperation?: () => Result | Promise<Result>,
): Promise<Result> {
  const { sshChatTransport, ssh } = getConnectionConfig();
  if (sshChatTransport === 'legacy') {
    if (!legacyOperation) throw new RemoteError('ssh-needs-dashboard');
    return legacyOperation();
  }
  let target: SshTarget | undefined;
  try {
    target = await sshHost().gateways.target(profile);
    return await dashboardOperation(target);
  } catch (error) {
    // Without an answer nobody knows whether the request arrived, and a write is sent once.
    const mayHaveArrived = target && error instanceof RemoteError && ['unreachable', 'timeout'].includes(error.code);
    const isSameHost = JSON.stringify(getConnectionConfig().ssh) === JSON.stringify(ssh);
    const mayFallBack = sshChatTransport === 'auto' && isSameHost && shouldUseLegacyRemoteFallback(error);
    if (legacyOperation && mayFallBack && !mayHaveArrived) return legacyOperation();
    throw error;
  }
}
