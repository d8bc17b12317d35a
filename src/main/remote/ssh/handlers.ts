import type { chatChannels } from '../../../bridge/channels/chat.ts';
import type { gatewayChannels } from '../../../bridge/channels/gateway.ts';
import type { remoteChannels } from '../../../bridge/channels/remote.ts';
import type { Handlers } from '../../../bridge/index.ts';
import type { DashboardStatus } from '../../../shared/dashboard/status.ts';
import { getConnectionConfig } from '../../engine-files/index.ts';
import type { PassThrough } from '../chat/pass-through.ts';
import { farDashboardStatus, notRunning } from '../chat/probe.ts';
import { RemoteError } from '../failure.ts';
import { remoteReadMediaAsDataUrl } from '../http/media.ts';
import type { ModelChangeDeps } from '../model-change.ts';
import { createSshAdministration } from './administration/handlers.ts';
import { closeSshLine, forgetSshRefusal, isSshLineUp, sshHost } from './current.ts';
import { sshProfileHome } from './engine-command.ts';
import { createSshHistoryHandlers } from './history/handlers.ts';
import { openSshLine } from './line/line.ts';
import { sshProjectFileHandlers } from './project-files.ts';
import { withSshDashboardSessions } from './roads.ts';

export interface SshDeps extends ModelChangeDeps {
  skillConnection(revision?: string): unknown;
}

/** Answered wherever the engine runs at the moment. */
export const sshLineHandlers = {
  /** True when the login works and an engine is there, running or not. It starts nothing. */
  async 'test-ssh-connection'(host, port, username, keyPath) {
    const line = openSshLine({ host, port, username, keyPath });
    await sshProfileHome(line).finally(line.close);
    forgetSshRefusal();
    return true;
  },
  'is-ssh-tunnel-active': isSshLineUp,
  'stop-ssh-tunnel'() {
    closeSshLine();
    return true;
  },
} satisfies Handlers<typeof remoteChannels & typeof gatewayChannels>;

/** All that an engine on an SSH host answers for. */
export function createSshHandlers(passThrough: PassThrough, deps: SshDeps) {
  /** A chat that only follows its lost work doesn't start again what the user has stopped. */
  async function dashboardStatus(profile?: string, onlyLooks = false): Promise<DashboardStatus> {
    const { sshChatTransport, ssh } = getConnectionConfig();
    if (sshChatTransport === 'legacy') return notRunning(new RemoteError('tunnel-chat-disabled'), false);
    if (!ssh.host.trim() || !ssh.username.trim()) return notRunning(new RemoteError('ssh-unconfigured'));
    try {
      const current = deps.captureContext();
      const { line, gateways } = sshHost();
      const config = await gateways.target(profile, { fresh: true, atWish: !onlyLooks });
      const leadsThere = () => line.leadsTo(config.remoteUrl);
      const status = await farDashboardStatus(passThrough, { config, mode: 'ssh', current, leadsThere });
      const { errorCode } = status;
      if (errorCode === 'dashboard-no-socket' && config.awaitsRestart) throw new RemoteError('gateway-awaits-restart');
      // The usual words would name the tunnel's near end, and a key in the connection settings.
      if (errorCode === 'unreachable' && leadsThere()) throw new RemoteError(errorCode, {}, 'ssh.gatewaySilent');
      if (errorCode === 'key-refused') throw new RemoteError(errorCode, {}, 'ssh.gatewayHasOldKey');
      return status;
    } catch (error) {
      return notRunning(error);
    }
  }

  const start = (profile?: string) => sshHost().gateways.target(profile, { fresh: true, atWish: true });
  /** Out of reach counts as not running. */
  const runs = (profile?: string) =>
    sshHost()
      .gateways.runs(profile)
      .catch(() => false);
  const engine = {
    'start-dashboard'(profile) {
      forgetSshRefusal();
      return dashboardStatus(profile);
    },
    'dashboard-status': (profile) => dashboardStatus(profile, true),
    async 'start-ssh-tunnel'() {
      // To find out, the line is opened: that is all for a gateway that its user has stopped.
      if (!(await sshHost().gateways.isStopped())) await start();
      return true;
    },
    'gateway-status': runs,
    'is-gateway-stopped': async (profile) => !(await runs(profile)),
    'start-gateway': (profile) =>
      start(profile).then(
        () => ({ success: true, running: true }),
        (error: Error) => ({ success: false, running: false, error: error.message }),
      ),
    'stop-gateway': (profile) =>
      sshHost()
        .gateways.stop(profile, true)
        .then(() => true),
    'restart-gateway': (profile) =>
      sshHost()
        .gateways.restart(profile)
        .then(() => true),
  } satisfies Handlers<typeof chatChannels & typeof gatewayChannels>;

  return {
    ...engine,
    ...createSshHistoryHandlers(deps.captureContext),
    ...sshProjectFileHandlers,
    ...createSshAdministration(deps),
  };
}

/** A file that an answer names, from the host. The legacy road has no way to one. */
export const readSshMedia = async (path: string): Promise<string | null> =>
  withSshDashboardSessions(undefined, (target) => remoteReadMediaAsDataUrl(target, path));
