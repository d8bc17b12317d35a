/** The gateways that a replacement or an import stops come back after it. */
import {
  forgetPausedGateways,
  isBackendUpdateInFlight,
  notePausedGateways,
  pausedGateways,
} from '../../engine-state/index.ts';
import type { EngineRuntimes } from './runtimes.ts';

/** Notes which gateways run now, and gives them together with those that are owed already. */
export async function noteRunningGateways(
  runtimes: EngineRuntimes,
  profiles = runtimes.gatewayProfiles().profiles,
): Promise<string[]> {
  const running = await Promise.all(profiles.map((profile) => runtimes.isGatewayRunning(profile)));
  return notePausedGateways(profiles.filter((_, index) => running[index]));
}

/** Starts them again. Those that don't come up stay on the list, for the next start. */
export async function resumeGateways(runtimes: EngineRuntimes, paused: string[]): Promise<void> {
  const silent = await startAll(runtimes, paused);
  forgetPausedGateways(paused.filter((profile) => !silent.includes(profile)));
}

/** Starts those that the last run of the application still owes, and then forgets them. */
export async function resumeOwedGateways(runtimes: EngineRuntimes): Promise<void> {
  const owed = pausedGateways();
  await startAll(runtimes, owed);
  if (!isBackendUpdateInFlight()) forgetPausedGateways(owed); // else they are that run's by now
}

/** Gives those that stay silent. */
async function startAll(runtimes: EngineRuntimes, profiles: string[]): Promise<string[]> {
  const start = async (profile: string) =>
    (await runtimes.isGatewayRunning(profile)) || runtimes.restartGateway(profile);
  const running = await Promise.all(profiles.map((profile) => start(profile).catch(() => false))); // told below
  const silent = profiles.filter((_, index) => !running[index]);
  if (silent.length > 0) console.warn('[gateway] not started again after its pause:', silent.join(', '));
  return silent;
}
