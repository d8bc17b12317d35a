import { setTimeout as wait } from 'node:timers/promises';
import {
  forgetPausedGateways,
  isProfileRuntimeTransitioning,
  isRemoteMode,
  notePausedGateways,
  ownsProfileRuntimeTransition,
  type RuntimeTransitionLease,
  whenProfileRuntimeSettled,
} from '../engine-state/index.ts';
import { canSpawnGateway } from './command.ts';
import { isGatewayRunning } from './ownership/vacancy.ts';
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
  /** Asked again before each half: once it says no, the gateway that runs stays, or none is started. */
  stillWanted?(): boolean;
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
    const isHeld = lease ? !ownsProfileRuntimeTransition(lease, profile) : isHeldByAnother(profile);
    if (isRemoteMode() || !stillWanted() || isHeld) return false;
    run.availability.ensureInitialized();
    if (!canSpawnGateway()) return false;

    // A kill between the two halves must not silence it for good.
    if (await isGatewayRunning(run, profile)) notePausedGateways([profile]);
    if (!(await stopGatewayAndWait(run, profile, STOP_TIMEOUT_MS, POLL_MS))) {
      logGatewayError(profile, 'Native restart failed: gateway did not stop before restart');
      return false;
    }
    // A start whose process the stop has just ended is not one to join.
    await Promise.allSettled([run.gatewayStartByProfile.get(profile)]);
    if (!stillWanted()) return false;
    const { success } = await startGatewayDetailed(run, profile, GATEWAY_STARTUP_TIMEOUT_MS, POLL_MS, lease);
    if (success) forgetPausedGateways([profile]);
    else await markGatewayRestartFailed(run, profile);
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

/**
 * Puts a saved setting in force, if the profile has a gateway. That is known only after what is under way: a stop must
 * not be undone, a start may have read the old setting, and a transition would refuse the restart. Never rejects.
 */
export const restartGatewayIfRunning = (run: GatewayRun, profile: string) =>
  beforeTheEnd(run, restartWhenSettled(run, profile, true));

/** For a gateway that is wanted in any case: waits for whoever is changing the profile's engine. Never rejects. */
export const restartGatewayWhenFree = (run: GatewayRun, profile: string) =>
  beforeTheEnd(run, expectBack(run, profile, restartWhenSettled(run, profile, false)));

function beforeTheEnd(run: GatewayRun, restart: Promise<boolean>): Promise<boolean> {
  const done = restart.finally(() => run.settingRestarts.delete(done));
  run.settingRestarts.add(done);
  return done;
}

async function restartWhenSettled(run: GatewayRun, profile: string, onlyIfRunning: boolean): Promise<boolean> {
  for (;;) {
    await whenProfileRuntimeSettled(profile);
    await Promise.allSettled([run.gatewayRestartQueueTail, run.gatewayStartByProfile.get(profile)]);
    if (onlyIfRunning && !(await isGatewayRunning(run, profile))) return true;
    const restarted = await restartGateway(run, profile);
    if (restarted || !isProfileRuntimeTransitioning(profile)) return restarted;
  }
}

/** For the end of the application: between its two halves, a restart would leave no gateway at all. */
export async function whenGatewayQueueIsEmpty(run: GatewayRun): Promise<void> {
  const underWay = Promise.allSettled([...run.settingRestarts, run.gatewayRestartQueueTail]);
  await Promise.race([underWay, wait(QUIT_PATIENCE_MS, undefined, { ref: false })]);
}

export async function queueGatewayStop(run: GatewayRun, profile: string, timeoutMs = 5000, pollMs = 100) {
  return isRemoteMode() || queueStop(run, profile, () => stopGatewayAndWait(run, profile, timeoutMs, pollMs));
}

function queueStop(run: GatewayRun, profile: string, stop: () => Promise<boolean>): Promise<boolean> {
  // Whoever asks for a restart after this stop wants a gateway in the end: the restart before it doesn't leave one.
  const restart = run.gatewayRestartByProfile.get(profile);
  if (restart) restart.serves = () => false;
  return enqueue(run, stop);
}

/** For a chat that finds the API down: a short start first, then a restart. True when the gateway answers. */
export async function startGatewayWithRecovery(run: GatewayRun, profile: string): Promise<boolean> {
  if (isRemoteMode() || isProfileRuntimeTransitioning(profile)) return false;
  const { success } = await startGatewayDetailed(run, profile, SHORT_START_MS, POLL_MS);
  return success || restartGateway(run, profile);
}
