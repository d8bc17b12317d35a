/*
 * Restarts a profile's gateway through the engine's own restart command. The present gateway must
 * first pass the ownership checks; then the command is spawned, the pid record and the API are
 * polled until a new gateway answers, and its ownership is inspected again before this run takes
 * it over. Each helper reports a failure as a text, which is logged, while the caller gets only
 * true or false.
 */
import { appendFile } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { recordGivenRelayToken } from '../cloud/index.ts';
import { isRemoteMode } from '../engine-state/index.ts';
import { isApiServerReady } from './api-address.ts';
import { canSpawnGateway } from './command.ts';
import type { EnvironmentSnapshot } from './environment.ts';
import { candidateMatchesGateway } from './ownership/candidate.ts';
import { inspectGatewayOwnership } from './ownership/inspect.ts';
import { currentDesktopExclusivityFailure, recordGatewayOwnerRuntimeIdentity } from './ownership/owner.ts';
import { prepareGatewayVacancy } from './ownership/vacancy.ts';
import { readPidFileEntry } from './records/pid-record.ts';
import {
  type GatewayChild,
  type GatewayRun,
  isChildProcessAlive,
  liveChild,
  logGatewayError,
  messageOf,
} from './run.ts';
import { exitText, gatewayLogPath, prepareGatewaySpawn, spawnGatewayCommand, trackGatewayChild } from './spawn.ts';
import { isHeldByAnother } from './start/index.ts';
import { markGatewayRestartFailed } from './stop.ts';

/** Has the engine restart its gateway itself, then proves that the new one answers and is this run's. Never rejects. */
export async function restartGatewayViaCliOnce(run: GatewayRun, profile: string, timeoutMs: number, pollMs: number) {
  try {
    // These refusals come before the profile's turn is taken and leave no line in the log.
    if (isRemoteMode() || isHeldByAnother(profile) || !canSpawnGateway()) return false;
    run.availability.ensureInitialized();
    return await run.inTurn(profile, async () => {
      const refusal = await whyNot(run, profile);
      if (refusal) logGatewayError(profile, `Refusing CLI restart: ${refusal}`);
      return !refusal && runRestartCommand(run, profile, timeoutMs, pollMs);
    });
  } catch (error) {
    console.error('[gateway] Restart failed before the command could complete:', messageOf(error));
    return false;
  }
}

/** The command signals whomever the record names, so the same proof comes first as for a stop. */
async function whyNot(run: GatewayRun, profile: string): Promise<string | undefined> {
  // Settled first, because the inspection below is told that it is already proven.
  const shared = await currentDesktopExclusivityFailure(run);
  if (shared) return shared;
  const child = liveChild(run, profile);
  let found = await inspectGatewayOwnership(run, profile, { allowAdoption: true, desktopExclusivityProven: true });
  // A live child without a record is a contradiction, so it refuses. With neither, the place is
  // prepared for a new gateway, and that result is judged below like an inspection.
  if (found.code === 'not-running') {
    if (child) return 'tracked child has no authoritative PID record';
    found = await prepareGatewayVacancy(run, profile);
  }
  if (!found.controllable) return found.code;
  // The record must also point to the child that this run tracks, or the command would signal a
  // different process.
  return child && !(await candidateMatchesGateway(run, profile, child, found)) ? 'ownership-drift' : undefined;
}

async function runRestartCommand(run: GatewayRun, profile: string, timeoutMs: number, pollMs: number) {
  // Read before the command is spawned; afterwards it might already be the new gateway's record
  // and pass for the old one.
  const before = readPidFileEntry(profile)?.raw;
  const note = `\n[gateway:${profile}] Desktop requested ostrel gateway restart at ${new Date().toISOString()}\n`;
  await appendFile(gatewayLogPath(profile), note, { mode: 0o600 }).catch(() => {}); // it works without a log, too

  let snapshot: EnvironmentSnapshot;
  let command: GatewayChild;
  // A failure in here returns early: there is no command to end, and the restart isn't marked as
  // failed.
  try {
    snapshot = await prepareGatewaySpawn(run, profile);
    command = spawnGatewayCommand(profile, ['gateway', 'restart'], snapshot);
  } catch (error) {
    logGatewayError(profile, `Failed to launch restart command: ${messageOf(error)}`);
    return false;
  }

  // The adoption runs only if the wait reports no failure, so a gateway that hasn't answered is
  // never taken over.
  const failure =
    (await awaitNewGateway(profile, command, before, timeoutMs, pollMs)) ??
    (await adopt(run, profile, command, snapshot));
  if (!failure) return true;
  logGatewayError(profile, failure);
  // After a timeout the command may still be at work.
  if (isChildProcessAlive(command.proc)) command.proc.kill();
  await markGatewayRestartFailed(run, profile);
  return false;
}

/** Answers what went wrong. The old gateway answers too, at first: the new one is told by its record. */
async function awaitNewGateway(
  profile: string,
  { proc }: GatewayChild,
  recordBefore: string | undefined,
  timeoutMs: number,
  pollMs: number,
): Promise<string | undefined> {
  // The listeners set this between polls, and the loop ends at its next check.
  let failure: string | undefined;
  proc.on('error', ({ message }) => {
    failure = `Failed to restart gateway: ${message}`;
  });
  proc.once('exit', (code, signal) => {
    // A command ended by a signal has a null code, so it counts as failed too.
    if (code !== 0) failure = `Restart ${exitText(profile, code, signal)}`;
  });
  // The first look comes at once, as the wait follows each round. The clock is monotonic, so a
  // change of the system time doesn't move the deadline.
  for (const deadline = performance.now() + timeoutMs; !failure && performance.now() < deadline; await wait(pollMs)) {
    const record = readPidFileEntry(profile)?.raw;
    // A clean exit is enough even if the record reads the same. While the command still runs, the
    // record must be there and differ; a missing one, as between two gateways, isn't new.
    const isNew = proc.exitCode === 0 || (record !== undefined && record !== recordBefore);
    // Returns the variable, not plain undefined, because the command may have failed while the API
    // was being asked.
    if (isNew && (await isApiServerReady(profile))) return failure;
  }
  const log = gatewayLogPath(profile);
  return failure ?? `Restart command did not make /health ready within ${timeoutMs}ms. Check ${log} for details.`;
}

async function adopt(run: GatewayRun, profile: string, command: GatewayChild, snapshot: EnvironmentSnapshot) {
  // Inspected afresh, since an answering API doesn't tell whose gateway it is.
  const { controllable, code, pid } = await inspectGatewayOwnership(run, profile, { allowAdoption: true });
  if (code === 'not-running') return 'Restart health is ready without a provable PID owner';
  if (!controllable) return `Restart health is ready but ownership is ${code}`;
  // Some engines turn the command's process into the gateway, others leave one behind and end.
  if (pid === command.proc.pid) await trackGatewayChild(run, profile, command, snapshot.givenRelayToken);
  // Reached only for a gateway proven controllable, whether or not the command's own process
  // became it.
  run.appStartedProfiles.add(profile);
  recordGivenRelayToken(profile, snapshot.givenRelayToken);
  recordGatewayOwnerRuntimeIdentity(run, profile, pid, snapshot.runtimeIdentity);
  run.availability.setApiCacheFor(profile, true);
  return undefined;
}
