import { canListen } from '../../processes/index.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import { defaultOstrelHome } from '../../roots/index.ts';
import { gatewayRecordProfileMatches, sameOwnershipPath } from '../records/pid-record.ts';
import type { GatewayRun } from '../run.ts';

/** "ours": a gateway of this very profile, which has no record yet or lost it. "unknown" is no leave to pass it over. */
type PortHolder = 'nobody' | 'stranger' | 'ours' | 'unknown';

/** Who listens on a port where the profile's gateway would. */
export async function whoHolds(run: GatewayRun, profile: string, port: number): Promise<PortHolder> {
  const listeners = await run.probe.getListeningPids(port);
  if (!listeners) return 'unknown';
  // Some systems list nobody else's processes.
  if (listeners.length === 0) return (await canListen(port)) ? 'nobody' : 'stranger';
  const owners = await Promise.all(listeners.map((pid) => isOwnGateway(run, profile, pid)));
  if (owners.includes(true)) return 'ours';
  return owners.includes(undefined) ? 'unknown' : 'stranger';
}

/** The processes that are proved to be "ours" there. */
export async function ownGatewaysOn(run: GatewayRun, profile: string, port: number): Promise<number[]> {
  const listeners = [...new Set(await run.probe.getListeningPids(port))];
  const owners = await Promise.all(listeners.map((pid) => isOwnGateway(run, profile, pid)));
  return listeners.filter((_, index) => owners[index]);
}

/** Nothing when that can't be told. An engine that the user runs by hand has a home of its own. */
export async function isOwnGateway({ probe }: GatewayRun, profile: string, pid: number): Promise<boolean | undefined> {
  if (Number.isNaN(pid)) return false; // hidden from us, as no gateway of ours is
  const argv = await probe.getProcessCommandLine(pid);
  if (!argv) return undefined;
  if (!gatewayRecordProfileMatches({ argv }, profile)) return false;
  const home = await probe.getVariable(pid, 'OSTREL_HOME');
  return home === null ? undefined : sameOwnershipPath(home || defaultOstrelHome(), enginePaths.OSTREL_HOME);
}
