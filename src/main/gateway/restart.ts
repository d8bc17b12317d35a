import { setTimeout as wait } from 'node:timers/promises';
import { GATEWAY_STILL_STARTING } from '../../shared/engine/gateway.ts';
import {
  isProfileRuntimeTransitioning,
  isRemoteMode,
  ownsProfileRuntimeTransition,
  type RuntimeTransitionLease,
} from '../engine-state/index.ts';
import { canSpawnGateway } from './command.ts';
import { mayStartAny } from './keeper/may-start.ts';
import { tellAwaiting, whenBack } from './keeper/wake.ts';
import { endStrandedGateway } from './ownership/stranded.ts';
import { canNote, gatewayWish, noteWish } from './records/notes.ts';
import { type GatewayRun, logGatewayError, messageOf } from './run.ts';
import { answerInTime, GATEWAY_STARTUP_TIMEOUT_MS, isHeldByAnother, startGatewayDetailed } from './start/index.ts';
import { markGatewayRestartFailed, stopGatewayAndWait } from './stop.ts';

const ALWAYS = () => true;
const POLL_MS = 250;
const STOP_TIMEOUT_MS = 5000;
/** For how long a restart holds up the next one, or a stop: the gateway may hang at its start. */
const ALONE_MS = 30_000;

/** Restarts and queued stops of all profiles run one at a time; one that fails doesn't hold up the next. */
function enqueue<T>(run: GatewayRun, item: () => Promise<T>): Promise<T> {
  const done = run.gatewayRestartQueueTail.then(item);
  run.gatewayRestartQueueTail = done.catch(() => {}); // its caller hears of it
  return done;
}

interface RestartTerms {
  /** Of whoever is changing the profile's engine, and restarts its gateway meanwhile: the keeper waits for them. */
  lease?: RuntimeTransitionLease | null;
  /**
   * For a restart that nobody has asked for, which leaves a gateway at work. Asked just before the end of the one that runs,
   * and under a lease once more before the start.
   */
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
  const outcome: Promise<boolean> = enqueue(run, async () => {
    spawnsBefore = spawns();
    const restarted = body();
    await Promise.race([restarted, wait(ALONE_MS, undefined, { ref: false })]);
    return { restarted };
  })
    .then(({ restarted }) => restarted)
    .finally(() => {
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

/**
 * True when a new gateway runs on the present settings and answers; under a lease also when it takes long to come up. Never
 * rejects.
 */
export function restartGateway(run: GatewayRun, profile: string, terms: RestartTerms = {}): Promise<boolean> {
  const { lease, stillWanted = ALWAYS } = terms;

  async function restartGatewayLocallyOnce(): Promise<boolean> {
    // Asked before the stop: a gateway that could not be started again had better go on.
    const isHeld = () => (lease ? !ownsProfileRuntimeTransition(lease, profile) : isHeldByAnother(profile));
    if (isRemoteMode() || isHeld()) return false;
    run.availability.ensureInitialized();
    const mayReturn = () => canSpawnGateway() && gatewayWish(profile) !== 'stopped' && canNote();
    if (!mayReturn() || !(lease || mayStartAny(run)) || !(await stillWanted('stop')) || isHeld()) return false;

    const options = { alone: true, unlessAtWork: stillWanted !== ALWAYS };
    if (!(await stopGatewayAndWait(run, profile, STOP_TIMEOUT_MS, POLL_MS, options))) {
      logGatewayError(profile, 'Native restart failed: gateway did not stop before restart');
      return false;
    }
    if (!lease) return whenBack(run, profile);
    // A start whose process the stop has just ended is not one to join.
    await Promise.allSettled([run.gatewayStartByProfile.get(profile)?.outcome]);
    if (!(await stillWanted('start'))) return false;
    const terms = { lease, givesWay: () => false };
    const start = startGatewayDetailed(run, profile, GATEWAY_STARTUP_TIMEOUT_MS, POLL_MS, terms);
    const { success, error } = await answerInTime(run, profile, start);
    // One that takes long goes on by itself: the profile's chats wait until the lease is given back.
    const comesBack = success || error === GATEWAY_STILL_STARTING;
    if (!comesBack) await markGatewayRestartFailed(run, profile);
    return comesBack;
  }

  const body = () =>
    restartGatewayLocallyOnce().catch(async (error) => {
      console.error('[gateway] Native restart failed:', messageOf(error));
      await markGatewayRestartFailed(run, profile);
      return false;
    });
  return queueRestart(run, profile, body, terms);
}

/** For the application's own work: the keeper starts it again. */
export async function queueGatewayStop(run: GatewayRun, profile: string, { inAnyMode = false } = {}) {
  if (isRemoteMode() && !inAnyMode) return true;
  return queueStop(run, profile, () => stopGatewayAndWait(run, profile, STOP_TIMEOUT_MS, 100, { inAnyMode }));
}

/** For its user: nothing but the user starts it again. */
export async function stopGatewayForGood(run: GatewayRun, profile: string): Promise<boolean> {
  const before = gatewayWish(profile);
  noteWish(profile, 'stopped');
  const stopped = (await queueGatewayStop(run, profile)) || (await endStrandedGateway(run, profile));
  if (!stopped && gatewayWish(profile) === 'stopped') noteWish(profile, before); // it goes on
  return stopped;
}

function queueStop(run: GatewayRun, profile: string, stop: () => Promise<boolean>): Promise<boolean> {
  // Whoever asks for a restart after this stop wants a gateway in the end: the restart before it doesn't leave one.
  const restart = run.gatewayRestartByProfile.get(profile);
  if (restart) restart.serves = () => false;
  tellAwaiting(run, profile, false);
  return enqueue(run, stop);
}

/** For a chat that finds the API down. True when the gateway answers. */
export async function startGatewayWithRecovery(run: GatewayRun, profile: string): Promise<boolean> {
  if (isRemoteMode() || isProfileRuntimeTransitioning(profile)) return false;
  return (await answerInTime(run, profile, startGatewayDetailed(run, profile))).success;
}
