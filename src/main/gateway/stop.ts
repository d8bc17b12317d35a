import { lstatSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import type { GatewayOwnershipCode } from '../../shared/engine/gateway.ts';
import { isRemoteMode } from '../engine-state/index.ts';
import { endProcessTrees } from '../processes/index.ts';
import { answersHealth, localApiUrl } from './api-address.ts';
import { askGatewayActivity } from './ask-activity.ts';
import { callKeeper } from './keeper/wake.ts';
import { candidateMatchesGateway } from './ownership/candidate.ts';
import { inspectGatewayOwnership } from './ownership/inspect.ts';
import { lookAtRecordedGateway, mayBeRunning } from './ownership/recorded-gateway.ts';
import type { GatewayOwnershipResult } from './ownership/result.ts';
import {
  isGatewayRunning,
  noteRunningGateway,
  prepareGatewayVacancy,
  retirementLauncherExited,
} from './ownership/vacancy.ts';
import { getProfilePort } from './ports.ts';
import { gatewayOwnerSidecarPath, readGatewayOwnerSidecar } from './records/owner-sidecar.ts';
import { gatewayPidPath, readPidFileEntry } from './records/pid-record.ts';
import { removeGatewayOwnerCas, removeGatewayPidCas } from './records/swap.ts';
import { type GatewayRun, isChildProcessAlive, liveChild, logGatewayError } from './run.ts';
import { forgetGateway } from './spawn.ts';

export interface GatewayStopResult {
  /** True only when the gateway is proved gone. */
  clean: boolean;
  cause: 'retired' | 'retirement-unverified' | GatewayOwnershipCode;
  /** With "port-owner-mismatch". */
  portConflict?: number;
}

interface GatewayStopOptions {
  /** The engine is about to be replaced: a profile without any trace of a gateway is done at once. */
  forInstall?: boolean;
  /** Leaves the private server as it is. */
  alone?: boolean;
  /** Leaves a gateway that has begun to work: asked once more right before the signal, since the proofs take their time. */
  unlessAtWork?: boolean;
  /** Also while an engine elsewhere is connected. */
  inAnyMode?: boolean;
  onResult?(result: GatewayStopResult): void;
}

/** To take leave of its messengers takes a gateway longer than a chat's server needs. */
const LEAVE_MS = 3000;

interface Stop extends GatewayStopOptions {
  run: GatewayRun;
  profile: string;
  timeoutMs: number;
  pollMs: number;
}

const RETIRED: GatewayStopResult = { clean: true, cause: 'retired' };
const UNVERIFIED: GatewayStopResult = { clean: false, cause: 'retirement-unverified' };
const DRIFTED: GatewayStopResult = { clean: false, cause: 'ownership-drift' };

/**
 * Ends the profile's gateway and its private server with all their workers, once it is proved that they are this run's.
 * The records go only when nothing is left and nobody answers on the port. The keeper starts the gateway again, unless its
 * user has stopped it.
 */
export async function stopGatewayAndWaitResult(
  run: GatewayRun,
  profile: string,
  timeoutMs = 5000,
  pollMs = 100,
  options: GatewayStopOptions = {},
): Promise<GatewayStopResult> {
  if (isRemoteMode() && !options.inAnyMode && !options.forInstall) return RETIRED;
  try {
    await noteRunningGateway(run, profile); // First of all: this run may be killed at any step.
    if (isRemoteMode() && !options.inAnyMode) return RETIRED; // An installation ends whatever runs of the old engine.
    if (options.forInstall) run.privateServerClients.get(profile)?.cancelPendingStart();
    return await run.inTurn(profile, () => proveAndRetire({ ...options, run, profile, timeoutMs, pollMs }));
  } finally {
    callKeeper(run, profile);
  }
}

export async function stopGatewayAndWait(...stop: Parameters<typeof stopGatewayAndWaitResult>): Promise<boolean> {
  const result = await stopGatewayAndWaitResult(...stop);
  stop[4]?.onResult?.(result);
  return result.clean;
}

async function proveAndRetire(stop: Stop): Promise<GatewayStopResult> {
  const { run, profile } = stop;
  const refuse = ({ code }: GatewayOwnershipResult) => {
    logGatewayError(profile, `Refusing stop: ${code}`);
    return {
      clean: false,
      cause: code,
      ...(code === 'port-owner-mismatch' && { portConflict: getProfilePort(profile) }),
    };
  };

  if (mayBeRunning(await lookAtRecordedGateway(run.probe, profile))) {
    const ownership = await inspectGatewayOwnership(run, profile, { allowAdoption: true });
    if (ownership.inheritedLauncher) run.pendingRetirementLaunchers.set(profile, ownership.inheritedLauncher);
    if (ownership.controllable) return retire(stop, ownership);
    if (ownership.code !== 'not-running') return refuse(ownership);
  }

  if (!(await retirementLauncherExited(run, profile))) return UNVERIFIED;
  if (liveChild(run, profile)) return retire(stop); // still on its way up
  const untraced = stop.forInstall && withoutAnyTrace(run, profile);
  if (untraced) return untraced;
  const vacancy = await prepareGatewayVacancy(run, profile);
  return vacancy.controllable ? retire(stop) : refuse(vacancy);
}

/** Nothing when there is something to look into. */
function withoutAnyTrace(run: GatewayRun, profile: string): GatewayStopResult | undefined {
  const isKnown = run.appStartedProfiles.has(profile) || run.privateServerByProfile.has(profile);
  if (isKnown || readPidFileEntry(profile)) return undefined;
  try {
    if (lstatSync(gatewayPidPath(profile), { throwIfNoEntry: false })) return DRIFTED;
    const path = gatewayOwnerSidecarPath(profile);
    const sidecar = lstatSync(path, { throwIfNoEntry: false });
    if (sidecar) return sidecar.isFile() && readGatewayOwnerSidecar(path).raw?.trim() ? undefined : DRIFTED;
  } catch {
    return DRIFTED; // there may be a record
  }
  run.privateServerClients.delete(profile);
  return RETIRED;
}

/** `ownership` is the proof of the recorded gateway, if there is one. */
async function retire(stop: Stop, ownership?: GatewayOwnershipResult): Promise<GatewayStopResult> {
  const { run, profile, timeoutMs, pollMs } = stop;
  const child = liveChild(run, profile);
  const isPair = run.platform === 'win32' && child && ownership && child.proc.pid !== ownership.pid;
  if (isPair && !(await candidateMatchesGateway(run, profile, child, ownership))) return DRIFTED;

  // Cancelled first, so that no private server comes up between this look and the end.
  const client = stop.alone ? undefined : run.privateServerClients.get(profile);
  client?.cancelPendingStart();
  const server = stop.alone ? undefined : run.privateServerByProfile.get(profile);
  const port = getProfilePort(profile);
  const sidecarPath = gatewayOwnerSidecarPath(profile);
  const { raw } = readGatewayOwnerSidecar(sidecarPath);

  const started = [child?.proc, server?.proc].filter(isChildProcessAlive).map(({ pid }) => pid);
  const all = [...new Set([...started, ...(ownership?.pid ? [ownership.pid] : [])])];
  let isAtWork = false;
  async function stillMeant(pid: number): Promise<boolean> {
    const isGateway = pid === ownership?.pid || pid === child?.proc.pid;
    if (stop.unlessAtWork && ownership?.pid && isGateway)
      isAtWork = await askGatewayActivity(run, profile, localApiUrl(port), ownership.pid).catch(() => false); // it hangs
    return !isAtWork;
  }
  run.availability.invalidateApiCacheFor(profile);
  run.upSince.delete(profile);
  const { clean } = await endProcessTrees(
    () => (isPair ? started : all), // the launcher's tree holds the gateway
    () => client?.stop(),
    { verify: all, graceMs: LEAVE_MS, maxWaitMs: timeoutMs, pollMs: Math.min(pollMs, 100), stillMeant },
  );
  if (isAtWork || !clean || !(await retirementLauncherExited(run, profile))) return notRetired(run, profile);

  if (server && run.privateServerByProfile.get(profile) === server) run.privateServerByProfile.delete(profile);
  if (client && run.privateServerClients.get(profile) === client) run.privateServerClients.delete(profile);
  // Where no gateway was proved to listen, whoever answers is a stranger.
  if (ownership && !(await waitForApiServerStopped(port, timeoutMs, pollMs))) return notRetired(run, profile);

  const left = await lookAtRecordedGateway(run.probe, profile);
  if (left.state === 'gone') removeGatewayPidCas(left.entry);
  if (raw !== undefined) removeGatewayOwnerCas(sidecarPath, raw);
  forgetGateway(run, profile);
  return RETIRED;
}

async function waitForApiServerStopped(port: number, timeoutMs: number, pollMs: number): Promise<boolean> {
  const deadline = performance.now() + timeoutMs;
  while (await answersHealth(localApiUrl(port))) {
    if (performance.now() >= deadline) return false;
    await wait(pollMs);
  }
  return true;
}

async function notRetired(run: GatewayRun, profile: string): Promise<GatewayStopResult> {
  await markGatewayRestartFailed(run, profile);
  return UNVERIFIED;
}

/** What still lives stays tracked, so that the next attempt finds the same; what is gone is forgotten. */
export async function markGatewayRestartFailed(run: GatewayRun, profile: string): Promise<void> {
  if (!(await isGatewayRunning(run, profile)) && !liveChild(run, profile)) forgetGateway(run, profile);
  run.availability.invalidateApiCacheFor(profile);
  run.availability.startHealthPolling();
}
