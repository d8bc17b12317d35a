import { lstatSync } from 'node:fs';
import { endProcessTrees, pidIsAlive } from '../../processes/index.ts';
import { profileHome } from '../../profile-paths/index.ts';
import { noteEnd } from '../keeper/wake.ts';
import { getProfilePort } from '../ports.ts';
import { gatewayWish, noteWish } from '../records/notes.ts';
import {
  type GatewayOwnerSidecar,
  gatewayOwnerSidecarPath,
  NOT_STARTED_YET,
  readGatewayOwnerSidecar,
} from '../records/owner-sidecar.ts';
import { gatewayPidPath, sameOwnershipPath } from '../records/pid-record.ts';
import { removeGatewayOwnerCas, removeGatewayPidCas } from '../records/swap.ts';
import { type GatewayRun, liveChild } from '../run.ts';
import { inspectGatewayOwnership } from './inspect.ts';
import { belongsToThisRun, livingOwnerRefusal } from './owner.ts';
import { isOwnGateway, whoHolds } from './port-holder.ts';
import { lookAtRecordedGateway, mayBeRunning } from './recorded-gateway.ts';
import { type GatewayOwnershipResult, refused } from './result.ts';

/** Whether some process runs as the profile's gateway, whoever owns it. */
export async function isGatewayRunning(run: GatewayRun, profile: string): Promise<boolean> {
  const runs = !!liveChild(run, profile) || mayBeRunning(await lookAtRecordedGateway(run.probe, profile));
  if (!runs) noteEnd(run, profile);
  return runs;
}

/**
 * Whether it is to run. Where nobody has said anything, its owner's record shows that; so it is noted, since the next start or
 * stop clears that away. One that somebody runs from a terminal has none, and is theirs.
 */
export function isGatewayWanted(profile: string): boolean {
  if (gatewayWish(profile) === undefined && hasOwnerRecord(profile)) noteWish(profile, 'wanted');
  return gatewayWish(profile) === 'wanted';
}

function hasOwnerRecord(profile: string): boolean {
  try {
    const { sidecar } = readGatewayOwnerSidecar(gatewayOwnerSidecarPath(profile));
    // A stop takes the owner's record away. A copied profile brings the record of another one's gateway.
    return sidecar?.profile === profile && sameOwnershipPath(sidecar.ostrelHome, profileHome(profile));
  } catch {
    return false; // Nobody could start a gateway beside a record that can't be read.
  }
}

/** For whoever is about to end a gateway for a reason of the application's own: whoever has started it, it comes back. */
export async function noteRunningGateway(run: GatewayRun, profile: string): Promise<void> {
  const isUnsaid = () => !isGatewayWanted(profile) && gatewayWish(profile) === undefined;
  if (isUnsaid() && (await isGatewayRunning(run, profile)) && isUnsaid()) noteWish(profile, 'wanted');
}

/** Whether anything stands under the name of one of the two records, a dangling link too. Throws when that can't be told. */
export const hasGatewayRecords = (profile: string) =>
  [gatewayPidPath(profile), gatewayOwnerSidecarPath(profile)].some((path) =>
    lstatSync(path, { throwIfNoEntry: false }),
  );

/** Where no gateway runs: proves the profile free for one, and clears away what the last one left. Within a turn. */
export async function prepareGatewayVacancy(
  run: GatewayRun,
  profile: string,
  { isPortSettled = false } = {},
): Promise<GatewayOwnershipResult> {
  if (!(await retirementLauncherExited(run, profile))) return refused('owner-unknown');
  isGatewayWanted(profile);
  const recorded = await lookAtRecordedGateway(run.probe, profile);
  if (recorded.state === 'gone') removeGatewayPidCas(recorded.entry);

  // Whoever else holds the port is no concern of the profile's.
  const holder = isPortSettled ? 'nobody' : await whoHolds(run, profile, getProfilePort(profile));
  if (holder === 'ours') return refused('port-owner-mismatch');
  if (holder === 'unknown') return refused('probe-timeout');

  const path = gatewayOwnerSidecarPath(profile);
  const { raw, sidecar } = readGatewayOwnerSidecar(path);
  if (raw && !sidecar) return refused('ownership-drift');
  const refusal = sidecar && !belongsToThisRun(run, sidecar) && (await livingOwnerRefusal(run.probe, sidecar));
  if (refusal) return refused(refusal);
  if (sidecar && !(await endLeftStart(run, profile, sidecar))) return refused('owner-unknown');
  // While a start of this run's is under way, a later run is to find what it has left.
  if (raw && !liveChild(run, profile) && !removeGatewayOwnerCas(path, raw)) return refused('adoption-race');
  return { controllable: true, code: 'not-running' };
}

/** An earlier run may have ended while its gateway was on its way up, or hung there. False when that one still lives. */
async function endLeftStart(run: GatewayRun, profile: string, sidecar: GatewayOwnerSidecar): Promise<boolean> {
  const { gatewayPid, startedPid } = sidecar;
  const isLeft = gatewayPid === NOT_STARTED_YET.pid && startedPid && !belongsToThisRun(run, sidecar);
  if (!isLeft || !pidIsAlive(startedPid) || !(await isOwnGateway(run, profile, startedPid))) return true;
  return (await endProcessTrees(() => [startedPid], undefined, { verify: [startedPid] })).clean;
}

/** May this run change what the profile's gateway runs on? */
export function claimGatewayOwnership(run: GatewayRun, profile: string): Promise<GatewayOwnershipResult> {
  return run.inTurn(profile, async () => {
    const inspected = await inspectGatewayOwnership(run, profile, { allowAdoption: true });
    return inspected.code === 'not-running' ? prepareGatewayVacancy(run, profile) : inspected;
  });
}

/** Windows: until the launcher of a stopped gateway has ended, the profile isn't free. */
export async function retirementLauncherExited(run: GatewayRun, profile: string): Promise<boolean> {
  const launcher = run.pendingRetirementLaunchers.get(profile);
  if (!launcher) return true;
  const start = await run.probe.getProcessStartIdentity(launcher.pid);
  if (start === null || start === launcher.startTime) return false;
  run.pendingRetirementLaunchers.delete(profile);
  return true;
}
