import { getConnectionConfig } from '../../engine-files/index.ts';
import { RemoteError } from '../failure.ts';
import { sshHost } from './current.ts';
import type { SshTarget } from './gateway.ts';

/** For what only the profile's gateway can do, and so the legacy road can't. */
export async function withSshDashboardSessions<Result>(
  profile: string | undefined,
  operation: (target: SshTarget) => Promise<Result>,
): Promise<Result> {
  if (getConnectionConfig().sshChatTransport === 'legacy') throw new RemoteError('ssh-needs-dashboard');
  return operation(await sshHost().gateways.target(profile));
}
