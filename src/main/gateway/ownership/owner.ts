/** Which run of the application a gateway belongs to. */
import type { GatewayOwnershipCode } from '../../../shared/engine/gateway.ts';
import type { GivenSettings, RuntimeCredentialIdentity } from '../../cloud/index.ts';
import { type GatewayOwnershipProbe, isMarkedAlive, pidIsAlive } from '../../processes/index.ts';
import {
  type DesktopOwnershipIdentity,
  type GatewayOwnerSidecar,
  type GatewayPlace,
  gatewayOwnerSidecarPath,
  NOT_STARTED_YET,
  newGatewayOwnerSidecar,
  readGatewayOwnerSidecar,
} from '../records/owner-sidecar.ts';
import { recordedGatewayPid } from '../records/pid-record.ts';
import { removeGatewayOwnerCas, writeGatewayOwnerCas } from '../records/swap.ts';
import type { GatewayChild, GatewayRun } from '../run.ts';

export async function currentDesktopOwnershipIdentity(run: GatewayRun): Promise<DesktopOwnershipIdentity | undefined> {
  const startTime = await run.probe.getOwnStartIdentity();
  return startTime === null ? undefined : { instanceId: run.instanceId, pid: process.pid, startTime };
}

/** The instance id tells it; the start beside it moves when the clock is set. */
export const belongsToThisRun = (run: GatewayRun, sidecar: GatewayOwnerSidecar | undefined) =>
  sidecar?.ownerInstanceId === run.instanceId && sidecar.desktopPid === process.pid;

/** Nothing once the run that wrote the sidecar is proved to have ended. */
export async function livingOwnerRefusal(
  probe: GatewayOwnershipProbe,
  { desktopPid, desktopStartTime }: GatewayOwnerSidecar,
): Promise<'owner-alive' | 'owner-unknown' | undefined> {
  const isAlive = await isMarkedAlive({ pid: desktopPid, startTime: desktopStartTime }, probe);
  if (isAlive === null) return 'owner-unknown';
  return isAlive ? 'owner-alive' : undefined;
}

/**
 * Writes down, before anything is started, that this run is about to: of two applications on one data root the first
 * then has the gateway, and a later run knows the port of one that it left on its way up.
 */
export async function reserveGateway(run: GatewayRun, place: GatewayPlace): Promise<GatewayOwnershipCode | undefined> {
  const owner = await currentDesktopOwnershipIdentity(run);
  if (!owner) return 'probe-timeout';
  const path = gatewayOwnerSidecarPath(place.profile);
  const { raw } = readGatewayOwnerSidecar(path);
  const isFree = !raw?.trim();
  const reservation = newGatewayOwnerSidecar(owner, NOT_STARTED_YET, place);
  return isFree && writeGatewayOwnerCas(path, reservation, raw) === 'written' ? undefined : 'adoption-race';
}

/** So that a later run knows what the gateway was given. False only when it can't know of managed credentials. */
export function recordGatewayOwnerRuntimeIdentity(
  run: GatewayRun,
  profile: string,
  gatewayPid: number | undefined,
  { runtimeIdentity, settings, proc }: GatewayChild,
): boolean {
  const managed = runtimeIdentity.kind === 'quorvel-managed' && { version: 2 as const, runtimeIdentity };
  const path = gatewayOwnerSidecarPath(profile);
  const { raw, sidecar } = readGatewayOwnerSidecar(path);
  const isOurs = sidecar && belongsToThisRun(run, sidecar) && sidecar.gatewayPid === gatewayPid;
  const isWritten =
    isOurs && writeGatewayOwnerCas(path, { ...sidecar, ...managed, settings, startedPid: proc.pid }, raw) === 'written';
  return isWritten || !managed;
}

/** What the profile's gateway read at its start, also one that an earlier run left. */
export function gatewaySettings(profile: string): GivenSettings | undefined {
  try {
    const { sidecar } = readGatewayOwnerSidecar(gatewayOwnerSidecarPath(profile));
    // The engine's own restart puts a new gateway beside the record of the one before.
    const isMeant = sidecar && [recordedGatewayPid(profile), NOT_STARTED_YET.pid].includes(sidecar.gatewayPid);
    return isMeant ? sidecar.settings : undefined;
  } catch {
    return undefined; // as for a gateway of an earlier version
  }
}

/** Whether some run has begun to start it, and has not seen it answer: the process may be on its way up. */
export function mayBeOnItsWay(profile: string): boolean {
  const { sidecar } = readGatewayOwnerSidecar(gatewayOwnerSidecarPath(profile));
  if (sidecar?.gatewayPid !== NOT_STARTED_YET.pid) return false;
  return sidecar.startedPid === undefined || pidIsAlive(sidecar.startedPid);
}

export function gatewayOwnerRuntimeIdentity(profile: string): RuntimeCredentialIdentity | undefined {
  const { sidecar } = readGatewayOwnerSidecar(gatewayOwnerSidecarPath(profile));
  return sidecar?.version === 2 ? sidecar.runtimeIdentity : undefined;
}

/** Removes the sidecar if this run wrote it, and for that gateway or for one that it was about to start. */
export function removeCurrentGatewayOwnerSidecar(run: GatewayRun, profile: string, gatewayPid: number | undefined) {
  try {
    const path = gatewayOwnerSidecarPath(profile);
    const { raw, sidecar } = readGatewayOwnerSidecar(path);
    const isMeant = sidecar && [gatewayPid, NOT_STARTED_YET.pid].includes(sidecar.gatewayPid);
    if (raw && isMeant && belongsToThisRun(run, sidecar)) removeGatewayOwnerCas(path, raw);
  } catch {
    // One that can't be read stays; the next start says so.
  }
}
