import { setTimeout as wait } from 'node:timers/promises';
import {
  isBackendUpdateInFlight,
  isProfileRuntimeTransitioning,
  isRemoteMode,
  ownsProfileRuntimeTransition,
  type RuntimeTransitionLease,
  whenProfileRuntimeSettled,
} from '../engine-state/index.ts';
import { canSpawnGateway } from './command.ts';
import { gatewaySettings } from './ownership/owner.ts';
import { isGatewayRunning, isGatewayWanted } from './ownership/vacancy.ts';
import { listLocalGatewayProfiles } from './profiles.ts';
import { outdatedGateways, oweGateway, pausedGateways, stoppedGateways } from './records/notes.ts';
import { type GatewayRun, logGatewayError, messageOf } from './run.ts';
import { expectBack } from './standing.ts';
import { GATEWAY_STARTUP_TIMEOUT_MS, isHeldByAnother, startGatewayDetailed } from './start/index.ts';
import { markGatewayRestartFailed, stopGatewayAndWait } from './stop.ts';

const ALWAYS = () => true;
const QUIT_PATIENCE_MS = 10_000;
const POLL_MS = 250;
const STOP_TIMEOUT_MS = 5000;
const SHORT_START_MS = 8000;

/** Restarts and queued stops of all profiles run one at a time; one that fails doesn't hold up the next. */
function enqueue<T>(run: GatewayRun, item: () => Promise<T>): Promise<T> {
  const done = run.gatewayRestartQueueTail.then(item);
  run.gatewayRestartQueueTail = done.catch(() => {}); // its caller hears of it
  return done;
}

interface RestartTerms {
  /** Of whoever is changing the profile's engine, and restarts its gateway meanwhile. */
  lease?: RuntimeTransitionLease | null;
  /** Asked just before each half: once it says no, the gateway that runs stays, or none is started. */
  stillWanted?(half: 'stop' | 'start'): boolean | Promise<boolean>;
}

/**
 * A request shares the profile's restart until that has started its process: from then on a change that was saved since
 * would not be in force, and one more restart is queued.
 */
function queueRestart(
  run: GatewayRun,
  profile: string,
  body: () => Promise<boolean>,
  { lease = null, stillWanted = ALWAYS }: RestartTerms,
): Promise<boolean> {
  if (isRemoteMode()) return Promise.resolve(false);
  const queued = run.gatewayRestartByProfile.get(profile);
  if (queued?.serves(lease, stillWanted)) return queued.outcome;

  const spawns = () => run.spawnCounts.get(profile) ?? 0;
  let spawnsBefore: number | undefined;
  const outcome: Promise<boolean> = enqueue(run, () => {
    spawnsBefore = spawns();
    return body();
  }).finally(() => {
    if (run.gatewayRestartByProfile.get(profile)?.outcome === outcome) run.gatewayRestartByProfile.delete(profile);
  });
  run.gatewayRestartByProfile.set(profile, {
    outcome,
    // Under another lease, or on another condition, it could be refused for reasons that aren't the newcomer's.
    serves: (otherLease, otherCondition) =>
      (spawnsBefore ?? spawns()) === spawns() && otherLease === lease && [ALWAYS, otherCondition].includes(stillWanted),
  });
  return outcome;
}

/** True when a new gateway runs on the present settings and answers. Never rejects. */
export function restartGateway(run: GatewayRun, profile: string, terms: RestartTerms = {}): Promise<boolean> {
  const { lease, stillWanted = ALWAYS } = terms;

  async function restartGatewayLocallyOnce(): Promise<boolean> {
    // Asked before the stop: a gateway that could not be started again had better go on.
    const isHeld = () => (lease ? !ownsProfileRuntimeTransition(lease, profile) : isHeldByAnother(profile));
    if (isRemoteMode() || isHeld()) return false;
    run.availability.ensureInitialized();
    const mayStart = () => canSpawnGateway() && !stoppedGateways.has(profile);
    if (!mayStart() || !(await stillWanted('stop')) || isHeld()) return false;
    oweGateway(profile);
    if (!pausedGateways.has(profile)) return false; // a full disk, on which none could be started

    if (!(await stopGatewayAndWait(run, profile, STOP_TIMEOUT_MS, POLL_MS, { alone: true }))) {
      logGatewayError(profile, 'Native restart failed: gateway did not stop before restart');
      return false;
    }
    // A start whose process the stop has just ended is not one to join.
    await Promise.allSettled([run.gatewayStartByProfile.get(profile)]);
    if (!(await stillWanted('start'))) return false;
    const { success } = await startGatewayDetailed(run, profile, GATEWAY_STARTUP_TIMEOUT_MS, POLL_MS, lease);
    if (!success) await markGatewayRestartFailed(run, profile);
    return success;
  }

  const body = () =>
    restartGatewayLocallyOnce().catch(async (error) => {
      console.error('[gateway] Native restart failed:', messageOf(error));
      await markGatewayRestartFailed(run, profile);
      return false;
    });
  return queueRestart(run, profile, body, terms);
}

/** Starts those that the application owes a start. Whether all of them run then. Never rejects. */
export async function resumeGateways(run: GatewayRun, profiles = pausedGateways.all()): Promise<boolean> {
  const resumed = await Promise.all(profiles.map((profile) => expectBack(run, profile, resumeOnce(run, profile))));
  return resumed.every(Boolean);
}

async function resumeOnce(run: GatewayRun, profile: string): Promise<boolean> {
  // Asked until the last moment: the user may stop it for good, and an engine that is being replaced pays by itself.
  const isOwed = () => pausedGateways.has(profile) && !isBackendUpdateInFlight() && !isRemoteMode();
  for (let hasBeenLate = false; ; ) {
    await whenProfileRuntimeSettled(profile);
    await Promise.allSettled([run.gatewayRestartQueueTail, run.gatewayStartByProfile.get(profile)]);
    if (!isOwed()) return true;
    if (await isGatewayRunning(run, profile)) {
      pausedGateways.remove(profile);
      return true;
    }
    const begun = performance.now();
    if (await restartGateway(run, profile, { stillWanted: isOwed })) return true;
    if (isProfileRuntimeTransitioning(profile)) continue;
    // Right after the computer's start it can take longer than it is given. The next one finds its files read already.
    if (isOwed() && !hasBeenLate && performance.now() - begun > GATEWAY_STARTUP_TIMEOUT_MS) {
      hasBeenLate = true;
      continue;
    }
    if (isOwed()) console.warn('[gateway] not started again after its pause:', profile);
    return !isOwed();
  }
}

/** Of those that run all the same, the last run was killed before it had stopped one; somebody else has started another. */
async function settleStops(run: GatewayRun): Promise<void> {
  for (const profile of stoppedGateways.all()) {
    if (!(await isGatewayRunning(run, profile))) continue;
    if (gatewaySettings(profile)) await queueGatewayStop(run, profile);
    else stoppedGateways.remove(profile);
  }
}

/** At the application's start: those that went down with the computer are owed a start, too. */
export async function resumeLeftGateways(run: GatewayRun): Promise<void> {
  if (isRemoteMode()) return;
  await settleStops(run);
  const left = pausedGateways.all();
  const owe = async (profile: string) => (await isGatewayWanted(run, profile)) && oweGateway(profile);
  await Promise.all(listLocalGatewayProfiles(run, true, () => {}).map(owe));
  await resumeGateways(run);
  // Of one that the last run was just starting when it was killed, nobody has noted what it was given.
  for (const profile of left) if (!gatewaySettings(profile)) outdatedGateways.add(profile);
}

/** For the end of the application: between its two halves, a restart would leave no gateway at all. */
export async function whenGatewayQueueIsEmpty(run: GatewayRun): Promise<void> {
  const underWay = Promise.allSettled([...run.expectedBack.keys(), run.gatewayRestartQueueTail]);
  await Promise.race([underWay, wait(QUIT_PATIENCE_MS, undefined, { ref: false })]);
}

/** For the application's own work, after which the gateway comes back. */
export async function queueGatewayStop(run: GatewayRun, profile: string, { inAnyMode = false } = {}) {
  if (isRemoteMode() && !inAnyMode) return true;
  return queueStop(run, profile, () => stopGatewayAndWait(run, profile, STOP_TIMEOUT_MS, 100, { inAnyMode }));
}

/** For its user: nothing but the user starts it again. */
export async function stopGatewayForGood(run: GatewayRun, profile: string): Promise<boolean> {
  pausedGateways.remove(profile);
  stoppedGateways.add(profile);
  const stopped = await queueGatewayStop(run, profile);
  if (!stopped) stoppedGateways.remove(profile);
  return stopped;
}

function queueStop(run: GatewayRun, profile: string, stop: () => Promise<boolean>): Promise<boolean> {
  // Whoever asks for a restart after this stop wants a gateway in the end: the restart before it doesn't leave one.
  const restart = run.gatewayRestartByProfile.get(profile);
  if (restart) restart.serves = () => false;
  return enqueue(run, stop);
}

/** For a chat that finds the API down: a short start first, then a longer one. True when the gateway answers. */
export async function startGatewayWithRecovery(run: GatewayRun, profile: string): Promise<boolean> {
  if (isRemoteMode() || isProfileRuntimeTransitioning(profile)) return false;
  const { success } = await startGatewayDetailed(run, profile, SHORT_START_MS, POLL_MS);
  // One that runs and doesn't answer in that time may be at work.
  if (success || (await isGatewayRunning(run, profile))) return success;
  return (await startGatewayDetailed(run, profile)).success;
}
