import { differsByClockChange, type GatewayOwnershipProbe, pidIsAlive } from '../../processes/index.ts';
import {
  type GatewayPidEntry,
  gatewayRecordProfileMatches,
  isPositiveWhole,
  readPidFileEntry,
} from '../records/pid-record.ts';

/** "gone": the process has ended, or the pid is proved to be another's by now. */
type ProcessState = 'live' | 'gone' | 'unknown';

type RecordedGateway = { state: 'none'; entry?: undefined } | { state: ProcessState; entry: GatewayPidEntry };

/** What has become of the process that the profile's `gateway.pid` names. Says nothing of who owns it. */
export async function lookAtRecordedGateway(probe: GatewayOwnershipProbe, profile: string): Promise<RecordedGateway> {
  const entry = readPidFileEntry(profile);
  if (!entry) return { state: 'none' };
  return { state: await gatewayState(probe, profile, entry.pid, entry.record?.start_time), entry };
}

export const mayBeRunning = ({ state }: RecordedGateway) => state === 'live' || state === 'unknown';

/** The engine leaves its record behind, and after a reboot the pid in it is often another program's. */
export async function gatewayState(
  probe: GatewayOwnershipProbe,
  profile: string,
  pid: number,
  recordedStart: number | undefined,
): Promise<ProcessState> {
  if (!isPositiveWhole(pid) || !pidIsAlive(pid)) return 'gone';
  const start = await probe.getProcessStartIdentity(pid);
  if (start === null) return 'unknown';
  if (start === 'dead') return 'gone';
  if (start === recordedStart) return 'live';
  if (recordedStart !== undefined && !differsByClockChange(start, recordedStart)) return 'gone';

  const argv = await probe.getProcessCommandLine(pid);
  if (!argv) return 'unknown';
  // A bare pid tells no start: there only a command line without any trace of a gateway proves another program.
  const isGateway =
    recordedStart === undefined
      ? argv.some((word) => /gateway/i.test(word))
      : gatewayRecordProfileMatches({ argv }, profile);
  return isGateway ? 'live' : 'gone';
}

/** Null when nobody can say who listens. */
export async function isOnlyListener(probe: GatewayOwnershipProbe, port: number, pid: number): Promise<boolean | null> {
  const listeners = await probe.getListeningPids(port, pid);
  return listeners && listeners.length > 0 && listeners.every((listener) => listener === pid);
}
