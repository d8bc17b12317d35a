import { lstatSync } from 'node:fs';
import { type InventoryBudget, inspectAccountBrowserProcess } from '../../processes/index.ts';
import { portForNextStart } from '../ports.ts';
import { gatewayOwnerSidecarPath, readGatewayOwnerSidecar } from '../records/owner-sidecar.ts';
import { gatewayPidPath } from '../records/pid-record.ts';
import { removeGatewayOwnerCas, removeGatewayPidCas } from '../records/swap.ts';
import { type GatewayRun, liveChild } from '../run.ts';
import { inspectGatewayOwnership } from './inspect.ts';
import { belongsToThisRun, currentDesktopExclusivityFailure, livingOwnerRefusal } from './owner.ts';
import { lookAtRecordedGateway, mayBeRunning, SPEAKS_OF_THE_ENGINE } from './recorded-gateway.ts';
import { type GatewayOwnershipResult, refused } from './result.ts';

/** Whether some process runs as the profile's gateway, whoever owns it. */
export async function isGatewayRunning(run: GatewayRun, profile: string): Promise<boolean> {
  return !!liveChild(run, profile) || mayBeRunning(await lookAtRecordedGateway(run.probe, profile));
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
  budget?: InventoryBudget,
  describePortConflict = false,
): Promise<GatewayOwnershipResult> {
  if (!(await retirementLauncherExited(run, profile))) return refused('owner-unknown');
  const recorded = await lookAtRecordedGateway(run.probe, profile);
  if (recorded.state === 'gone') removeGatewayPidCas(recorded.entry);

  const port = portForNextStart(profile);
  const listeners = await run.probe.getListeningPids(port);
  if (!listeners) return refused('probe-timeout');
  if (listeners.length > 0) {
    const isForeign = describePortConflict && (await unrelatedGatewayPortListener(run, profile, listeners));
    return { ...refused('port-owner-mismatch'), ...(isForeign && { portConflict: port }) };
  }

  const path = gatewayOwnerSidecarPath(profile);
  const { raw, sidecar } = readGatewayOwnerSidecar(path);
  if (raw && !sidecar) return refused('ownership-drift');
  const refusal =
    (sidecar && !belongsToThisRun(run, sidecar) ? await livingOwnerRefusal(run.probe, sidecar) : undefined) ??
    (await currentDesktopExclusivityFailure(run, budget));
  if (refusal) return refused(refusal);
  if (raw && !removeGatewayOwnerCas(path, raw)) return refused('adoption-race');
  return { controllable: true, code: 'not-running' };
}

/** May this run change what the profile's gateway runs on? A model may be changed while a stranger holds the port. */
export function claimGatewayOwnership(
  run: GatewayRun,
  profile: string,
  { forModelConfig = false } = {},
): Promise<GatewayOwnershipResult> {
  return run.inTurn(profile, async () => {
    const inspected = await inspectGatewayOwnership(run, profile, { allowAdoption: true });
    const claim = inspected.code === 'not-running' ? await prepareGatewayVacancy(run, profile) : inspected;
    const isForeign =
      forModelConfig && claim.code === 'port-owner-mismatch' && (await unrelatedGatewayPortListener(run, profile));
    return isForeign ? { controllable: true, code: 'foreign-port-occupied' } : claim;
  });
}

/** True only when it is proved that whoever listens on the profile's port has nothing to do with the engine. */
export async function unrelatedGatewayPortListener(
  run: GatewayRun,
  profile: string,
  observed?: readonly number[],
): Promise<boolean> {
  const { probe } = run;
  try {
    if (hasGatewayRecords(profile) || liveChild(run, profile)) return false;
  } catch {
    return false; // there may be a record
  }
  if (!observed && (await currentDesktopExclusivityFailure(run))) return false;
  const port = portForNextStart(profile);
  const listeners = observed ?? (await probe.getListeningPids(port));
  if (!listeners?.length) return false;
  for (const pid of listeners) {
    const seen = await inspectAccountBrowserProcess(pid, undefined, probe);
    if (!seen || seen === 'dead' || seen.argv.length === 0) return false;
    if (seen.argv.some((word) => SPEAKS_OF_THE_ENGINE.test(word))) return false;
  }
  const again = await probe.getListeningPids(port);
  return again?.length === listeners.length && again.every((pid) => listeners.includes(pid));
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
