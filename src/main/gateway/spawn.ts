/*
 * Gives a profile's gateway its environment, starts the process and keeps the run's books on it
 * until it ends. A start first prepares an order, then spawns from it, then tracks the child; the
 * settings and identity in the order stay with the child. Tracking fills the run's maps and hangs
 * the listeners that empty them again.
 */
import { spawn } from 'node:child_process';
import { closeSync, openSync } from 'node:fs';
import {
  forgetGivenRelayToken,
  type GivenSettings,
  leaveRelayIfDue,
  recordGivenRelayToken,
  settingsToGive,
} from '../cloud/index.ts';
import { addCommandSecrets, type FinishEnvironment, ostrelCliArgs } from '../engine-files/index.ts';
import { keepKeysFromStrangers } from '../model-library/index.ts';
import { HIDDEN_SUBPROCESS_OPTIONS, pace } from '../processes/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { gatewayCliCommandArgs, gatewayInterpreter, gatewayLogPath } from './command.ts';
import { buildGatewayEnvSnapshot, type EnvironmentSnapshot } from './environment.ts';
import { noteEnd } from './keeper/wake.ts';
import { type GatewayChild, type GatewayRun, logGatewayError } from './run.ts';

interface GatewayOrder extends EnvironmentSnapshot {
  settings: GivenSettings | undefined;
}

/** Brings the profile's files up to date, and answers what its gateway is given. `finish` comes from `prepareProfileForStart`. */
export async function prepareGatewaySpawn(
  run: GatewayRun,
  profile: string,
  finish: FinishEnvironment,
): Promise<GatewayOrder> {
  // Raised before the first wait, so a start that is given up during preparation counts too: no
  // entry becomes 1, the next preparation makes it 2.
  run.spawnCounts.set(profile, (run.spawnCounts.get(profile) ?? 0) + 1);
  keepKeysFromStrangers(profile);
  await pace();
  leaveRelayIfDue(profile);
  const snapshot = buildGatewayEnvSnapshot(profile);
  // The secrets go into the snapshot's own env, so they have to be there before finish turns it
  // into the final one.
  addCommandSecrets(snapshot.env, profile);
  await pace();
  return { ...snapshot, env: finish(snapshot.env), settings: settingsToGive(profile) };
}

/** Runs a gateway command of the engine so that it outlives the application. */
export function spawnGatewayCommand(
  profile: string,
  words: readonly string[],
  { env, runtimeIdentity, settings }: GatewayOrder,
  orgPolicyProven = false,
): GatewayChild {
  const log = openLog(profile);
  try {
    const proc = spawn(gatewayInterpreter(), ostrelCliArgs(gatewayCliCommandArgs(profile, words)), {
      ...HIDDEN_SUBPROCESS_OPTIONS,
      cwd: enginePaths.OSTREL_REPO,
      env,
      stdio: ['ignore', 'ignore', log ?? 'ignore'],
      detached: true,
    });
    // Together with detached this lets the application exit while the gateway goes on.
    proc.unref();
    const apiKey = env.API_SERVER_KEY ?? '';
    return { proc, runtimeIdentity, settings, apiKey, orgPolicyProven, diagnosticSeen: new Set() };
  } finally {
    // The child has its own copy of the descriptor, so ours is closed even when spawn throws.
    // Compared with undefined because 0 would be a valid descriptor.
    if (log !== undefined) closeSync(log);
  }
}

function openLog(profile: string): number | undefined {
  try {
    // Appends, so what earlier gateways wrote stays. The mode counts only when the file is
    // created.
    return openSync(gatewayLogPath(profile), 'a', 0o600);
  } catch {
    return undefined; // the gateway works without a log, too
  }
}

/** From now until it ends, the child counts as the profile's gateway. */
export async function trackGatewayChild(
  run: GatewayRun,
  profile: string,
  child: GatewayChild,
  givenRelayToken: string | null,
) {
  // Everything up to the listeners runs without a wait. Node reports a failed spawn on a later
  // tick, and an error event that nobody hears would be thrown, so don't put an await between the
  // spawn and here.
  const { proc } = child;
  run.gatewayProcesses.set(profile, child);
  run.appStartedProfiles.add(profile);
  recordGivenRelayToken(profile, givenRelayToken);

  proc.on('error', ({ message }) => {
    logGatewayError(profile, `Failed to spawn gateway process: ${message}`);
    forgetGatewayChild(run, profile, child);
  });
  proc.once('close', (code, signal) => {
    // An end by signal gives a null code and isn't logged here, nor is an exit with 0.
    if (code) logGatewayError(profile, `Process ${exitText(profile, code, signal)}`);
    // Has to come before the forgetting, which removes the entry compared here. A child that was
    // already forgotten or replaced isn't noted as an end.
    if (run.gatewayProcesses.get(profile) === child) noteEnd(run, profile);
    forgetGatewayChild(run, profile, child);
    run.availability.startHealthPolling();
  });

  // The launcher's start time matters only to a probe that can tell launcher and gateway apart. A
  // failed spawn has no pid.
  if (!run.probe.getGatewayProcessPair || !proc.pid) return;
  const start = await run.probe.getProcessStartIdentity(proc.pid);
  if (typeof start === 'number') child.launcherStart = start;
}

const exitText = (profile: string, code: number | null, signal: string | null) =>
  `exited with code ${code}${signal ? ` (signal: ${signal})` : ''}. Check ${gatewayLogPath(profile)} for details.`;

/** A late call for a child that has a successor leaves the successor alone. The owner's record stays: nobody has stopped it. */
export function forgetGatewayChild(run: GatewayRun, profile: string, child: GatewayChild): void {
  // If A closes after B was tracked, the map holds B, and A's call changes nothing.
  if (run.gatewayProcesses.get(profile) === child) forgetGateway(run, profile);
}

export function forgetGateway(run: GatewayRun, profile: string): void {
  run.gatewayProcesses.delete(profile);
  run.appStartedProfiles.delete(profile);
  forgetGivenRelayToken(profile);
  run.availability.invalidateApiCacheFor(profile);
}
