import { enginePlaceOf } from '../../../shared/engine/connection.ts';
import { getConnectionConfig } from '../../engine-files/index.ts';
import { RemoteError } from '../failure.ts';
import { createSshGateways } from './gateway.ts';
import { openSshLine, type SshLine } from './line/line.ts';
import { createStoppedGateways } from './stopped-gateways.ts';

export interface SshHost {
  line: SshLine;
  gateways: ReturnType<typeof createSshGateways>;
}

let held: (SshHost & { settings: string }) | undefined;

/** The host of the saved connection. Take it once for an operation, so that all its steps reach the same one. */
export function sshHost(): SshHost {
  const connection = getConnectionConfig();
  const { mode, ssh } = connection;
  if (mode !== 'ssh') throw new RemoteError('connection-changed');
  const settings = JSON.stringify(ssh);
  if (held?.settings === settings) return held;
  closeSshLine();
  const line = openSshLine(ssh);
  const mayPatch = () => getConnectionConfig().sshChatTransport !== 'legacy';
  const stopped = createStoppedGateways(enginePlaceOf(connection));
  held = { settings, line, gateways: createSshGateways(line, { ...ssh, mayPatch, stopped }) };
  return held;
}

/** After the connection was saved: no login stays open on a host that the user has left. */
export function leaveFormerSshHost(): void {
  const { mode, ssh } = getConnectionConfig();
  if (mode !== 'ssh' || held?.settings !== JSON.stringify(ssh)) closeSshLine();
  forgetSshRefusal();
}

export const forgetSshRefusal = (): void => held?.line.forgetRefusal();

export const isSshLineUp = (): boolean => held?.line.isUp() ?? false;

export function closeSshLine(): void {
  held?.line.close();
  held = undefined;
}
