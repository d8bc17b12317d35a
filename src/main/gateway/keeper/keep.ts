/**
 * The keeper: it alone brings back gateways that are to run and are down, whatever has ended them.
 *
 * - It looks each minute, and 20 s after it or somebody else has found one gone. A call only starts what is due.
 * - Its starts give way to a change of the data root and to a box's write.
 * - What somebody has ended elsewhere (`gateway_state.json` tells) stays down until the next opening.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { isRelaunchPending, loadSession } from '../../accounts/index.ts';
import { getRelayToken, managedRelayEnv, provisionForStart } from '../../cloud/index.ts';
import { backendUpdateGeneration } from '../../engine-state/index.ts';
import { profileExists } from '../../profile-paths/index.ts';
import { answersHealth, localApiUrl } from '../api-address.ts';
import { gatewaySettings, mayBeOnItsWay } from '../ownership/owner.ts';
import { isGatewayRunning, isGatewayWanted } from '../ownership/vacancy.ts';
import { getProfilePort } from '../ports.ts';
import { isStartPending, listLocalGatewayProfiles, whenGatewaysGiveWay } from '../profiles.ts';
import { gatewayWish, noteWish, writeWhatIsLeft } from '../records/notes.ts';
import { queueGatewayStop } from '../restart.ts';
import { type GatewayRun, messageOf } from '../run.ts';
import { isStoppedElsewhere } from '../standing.ts';
import { failedStart, startGatewayCandidateDetailed, startGatewayDetailed } from '../start/index.ts';
import type { Duty } from './duties.ts';
import { isHere, mayStart, mayStartAny } from './may-start.ts';
import { tellAwaiting } from './wake.ts';

const POLL_MS = 100;
const HELD_MS = 250;
/** While an engine elsewhere is connected. */
const AWAY_MS = 5000;
const QUIT_PATIENCE_MS = 10_000;
const TOKEN_PATIENCE_MS = 10_000;

const now = () => performance.now();

/** Once for each run of the application, and for as long as that lives. `isShutDown` tells whether the system ends everything. */
export async function keepGateways(run: GatewayRun, isShutDown: () => boolean): Promise<void> {
  run.isShutDown = isShutDown;
  run.isKept = true;
  // Side by side, since a start may hang.
  await Promise.all([
    untilLeft(
      run,
      () => lookIfDue(run),
      (pause) => restFor(run, pause),
    ),
    untilLeft(run, createStarts(run), (pause) => restFor(run, pause)),
  ]);
}

/** `turn` answers for how long there is nothing to do. */
async function untilLeft(run: GatewayRun, turn: () => Promise<number>, rest: (pause: number) => Promise<void>) {
  while (run.isKept) {
    let calls = run.keeperCalls;
    const pause = await turn().catch((error) => {
      console.error('[gateway] the keeper was held up:', messageOf(error));
      calls = run.keeperCalls; // It would only fail again at once.
      return AWAY_MS;
    });
    if (run.isKept && pause > 0 && calls === run.keeperCalls) await rest(pause);
  }
}

function createStarts(run: GatewayRun): () => Promise<number> {
  let engine = backendUpdateGeneration();
  const underWay = new Set<string>();
  const next = () => run.duties.due(now()).find((duty) => !underWay.has(duty.profile) && mayStart(run, duty));

  function begin(duty: Duty): Promise<void> {
    underWay.add(duty.profile);
    return bringBack(run, duty)
      .catch((error) => run.duties.failed(duty, failedStart(messageOf(error)), now()))
      .finally(() => {
        underWay.delete(duty.profile);
        run.callKeeper();
      });
  }
  return async () => {
    if (engine !== backendUpdateGeneration()) run.duties.hurry(now());
    engine = backendUpdateGeneration();
    const duty = next();
    if (duty) await Promise.race([begin(duty), wait(run.duties.alone(duty), undefined, { ref: false })]);
    for (const profile of run.awaited.keys())
      if (!mayStartAny(run) || !profileExists(profile)) tellAwaiting(run, profile, false);
    if (next()) return 0;
    return isHere() ? run.duties.pause(now()) : AWAY_MS;
  };
}

/** Until then, or until somebody calls. */
function restFor(run: GatewayRun, pause: number): Promise<void> {
  return new Promise((resolve) => {
    function wake(): void {
      clearTimeout(timer);
      run.keeperRests.delete(wake);
      resolve();
    }
    const timer = setTimeout(wake, pause).unref();
    run.keeperRests.add(wake);
  });
}

async function lookIfDue(run: GatewayRun): Promise<number> {
  if (!mayStartAny(run)) return isHere() ? HELD_MS : AWAY_MS;
  if (run.duties.untilLook(now()) === 0) await look(run);
  return run.duties.untilLook(now());
}

async function look(run: GatewayRun): Promise<void> {
  if (writeWhatIsLeft()) run.duties.hurry(now());
  // A folder that was deleted from a terminal would keep the starts awake.
  for (const { profile } of run.duties.due(now())) if (!profileExists(profile)) run.duties.forget(profile);
  const began = now();
  const down: string[] = [];
  for (const profile of listLocalGatewayProfiles(run, false, () => {})) {
    try {
      if (isStartPending(run, profile)) continue;
      if (gatewayWish(profile) === 'stopped') void settleStop(run, profile);
      else if (await isDown(run, profile)) down.push(profile);
    } catch (error) {
      console.warn('[gateway] not looked at:', profile, messageOf(error));
    }
  }
  run.duties.looked(down, now(), down.filter(mayBeOnItsWay), began);
  run.callKeeper();
}

async function isDown(run: GatewayRun, profile: string): Promise<boolean> {
  if (!isGatewayWanted(profile)) return false;
  // Some systems need a program of their own, each time, to look at a process.
  const since = run.upSince.get(profile);
  const answers = since !== undefined && (await answersHealth(localApiUrl(getProfilePort(profile))));
  if (!answers && !(await isGatewayRunning(run, profile))) return !isStoppedElsewhere(run, profile);
  // The engine's own restart brings a new one.
  if (since === undefined || run.duties.hasEnded(profile, since)) run.upSince.set(profile, Date.now());
  return false;
}

/** One that runs all the same: a run was killed before it had ended it, or somebody else has started another one. */
async function settleStop(run: GatewayRun, profile: string): Promise<void> {
  if (!(await isGatewayRunning(run, profile))) return;
  if (gatewaySettings(profile)) return void queueGatewayStop(run, profile); // perhaps behind a restart that waits for the keeper
  await run.gatewayRestartQueueTail; // its user's stop may wait there
  if (gatewayWish(profile) === 'stopped' && (await isGatewayRunning(run, profile))) noteWish(profile, undefined);
}

/** As when Quorvel has just opened. The gateway would begin at once with what was due meanwhile, and the relay refuse it. */
const lacksRelayToken = (profile: string): boolean =>
  getRelayToken() === null && managedRelayEnv(profile) !== null && loadSession() !== undefined;

async function bringBack(run: GatewayRun, duty: Duty): Promise<void> {
  const { profile } = duty;
  if (lacksRelayToken(profile)) {
    const token = provisionForStart(profile).catch(() => {}); // It starts all the same.
    await Promise.race([token, wait(TOKEN_PATIENCE_MS, undefined, { ref: false })]);
    if (!mayStart(run, duty)) return;
  }
  const underWay = run.gatewayStartByProfile.get(profile);
  // The process of that start may just have been ended: only its success counts.
  if (underWay && !(await underWay.outcome.catch(() => undefined))?.success) return;

  const isWanted = isGatewayWanted(profile);
  if (!isWanted || (await isGatewayRunning(run, profile))) {
    run.duties.done(duty);
    return tellAwaiting(run, profile, isWanted);
  }
  const terms = { givesWay: () => false, reusesSecrets: !run.awaited.has(profile) };
  const result = await startGatewayDetailed(run, profile, run.duties.patience(duty), POLL_MS, terms).catch((error) =>
    failedStart(messageOf(error)),
  );
  if (result.success || (await isGatewayRunning(run, profile))) run.duties.done(duty);
  else if (mayStart(run, duty)) run.duties.failed(duty, result, now());
  tellAwaiting(run, profile, result.success);
}

/**
 * For the end of the application. What the keeper was about to start is started, and its answer isn't waited for: it goes on
 * by itself. In a root that is being left, or when the system ends everything, nothing is.
 */
export async function leaveGateways(run: GatewayRun): Promise<void> {
  if (!run.isKept) return; // as in a root that waits for its owner
  run.isKept = false;
  writeWhatIsLeft();
  run.callKeeper();
  for (const profile of run.awaited.keys()) tellAwaiting(run, profile, false);
  const left = isRelaunchPending() || run.isShutDown() ? whenGatewaysGiveWay(run) : startWhatIsDue(run);
  await Promise.race([left, wait(QUIT_PATIENCE_MS, undefined, { ref: false })]);
}

async function startWhatIsDue(run: GatewayRun): Promise<void> {
  await run.gatewayRestartQueueTail; // it may have ended one already
  await Promise.all(run.duties.fresh().map((duty) => startAndLeave(run, duty)));
}

async function startAndLeave(run: GatewayRun, duty: Duty): Promise<void> {
  while (!mayStart(run, duty)) {
    if (!isHere() || !profileExists(duty.profile)) return;
    await wait(POLL_MS);
  }
  await run.inTurn(duty.profile, async () => {
    if (isGatewayWanted(duty.profile) && !(await isGatewayRunning(run, duty.profile)))
      await startGatewayCandidateDetailed(run, duty.profile, { reusesSecrets: true });
  });
}
