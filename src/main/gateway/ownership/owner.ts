/** Which run of the application a gateway belongs to. */
import { basename } from 'node:path';
import type { RuntimeCredentialIdentity } from '../../cloud/index.ts';
import { differsByClockChange, type GatewayOwnershipProbe, type InventoryBudget } from '../../processes/index.ts';
import {
  type DesktopOwnershipIdentity,
  type GatewayOwnerSidecar,
  gatewayOwnerSidecarPath,
  readGatewayOwnerSidecar,
} from '../records/owner-sidecar.ts';
import { removeGatewayOwnerCas, writeGatewayOwnerCas } from '../records/swap.ts';
import type { GatewayRun } from '../run.ts';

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
  const start = await probe.getProcessStartIdentity(desktopPid);
  if (start === null) return 'owner-unknown';
  if (start === desktopStartTime) return 'owner-alive';
  if (start === 'dead' || desktopPid === process.pid || !differsByClockChange(start, desktopStartTime))
    return undefined;
  const argv = await probe.getProcessCommandLine(desktopPid);
  if (!argv) return 'owner-unknown';
  return basename(argv[0] ?? '') === basename(process.execPath) ? 'owner-alive' : undefined;
}

/** Nothing when no other instance of the application runs. */
export async function currentDesktopExclusivityFailure(
  { probe }: GatewayRun,
  budget?: InventoryBudget,
): Promise<'probe-timeout' | 'other-desktop-alive' | undefined> {
  const others = await probe.getOtherDesktopInstances(budget);
  if (!others) return 'probe-timeout';
  return others.length > 0 ? 'other-desktop-alive' : undefined;
}

/** So that a later run knows which managed credentials the gateway holds. True when there is nothing to record, too. */
export function recordGatewayOwnerRuntimeIdentity(
  run: GatewayRun,
  profile: string,
  gatewayPid: number | undefined,
  runtimeIdentity: RuntimeCredentialIdentity,
): boolean {
  if (runtimeIdentity.kind !== 'quorvel-managed') return true;
  const path = gatewayOwnerSidecarPath(profile);
  const { raw, sidecar } = readGatewayOwnerSidecar(path);
  if (!sidecar || !belongsToThisRun(run, sidecar) || sidecar.gatewayPid !== gatewayPid) return false;
  return writeGatewayOwnerCas(path, { ...sidecar, version: 2, runtimeIdentity }, raw) === 'written';
}

export function gatewayOwnerRuntimeIdentity(profile: string): RuntimeCredentialIdentity | undefined {
  const { sidecar } = readGatewayOwnerSidecar(gatewayOwnerSidecarPath(profile));
  return sidecar?.version === 2 ? sidecar.runtimeIdentity : undefined;
}

/** Removes the sidecar if this run wrote it, and for that gateway. */
export function removeCurrentGatewayOwnerSidecar(run: GatewayRun, profile: string, gatewayPid: number | undefined) {
  try {
    const path = gatewayOwnerSidecarPath(profile);
    const { raw, sidecar } = readGatewayOwnerSidecar(path);
    if (raw && belongsToThisRun(run, sidecar) && sidecar?.gatewayPid === gatewayPid) removeGatewayOwnerCas(path, raw);
  } catch {
    // One that can't be read stays; the next start says so.
  }
}
