/*
 * Tells whether a pid still belongs to the marked process by comparing start times, with the
 * command line as a second witness.
 */
import { basename } from 'node:path';
import { differsByClockChange } from './linux-process.ts';
import { type GatewayOwnershipProbe, gatewayOwnershipProbe, type ProcessMark } from './ownership-probe.ts';

/** Whether the very process that was marked still runs; null when nobody can tell. */
export async function isMarkedAlive(
  { pid, startTime }: ProcessMark,
  probe: Pick<GatewayOwnershipProbe, 'getProcessStartIdentity' | 'getProcessCommandLine'> = gatewayOwnershipProbe,
): Promise<boolean | null> {
  const start = await probe.getProcessStartIdentity(pid);
  if (start === null) return null;
  if (start === startTime) return true;
  // On Linux a gap of 300 may come from a set clock, so the program's name decides; 250 means
  // another process.
  if (start === 'dead' || pid === process.pid || !differsByClockChange(start, startTime)) return false;
  const argv = await probe.getProcessCommandLine(pid);
  return argv && basename(argv[0] ?? '') === basename(process.execPath);
}
