/** The gateways that a replacement or an import stops come back after it, and so do those that went down with the computer. */
import {
  enginePlace,
  forgetPausedGateways,
  isBackendUpdateInFlight,
  notePausedGateways,
} from '../../engine-state/index.ts';
import type { EngineRuntimes } from './runtimes.ts';

/** Notes which gateways are wanted now, and gives them together with those that are owed already. */
export async function noteWantedGateways(
  runtimes: EngineRuntimes,
  profiles = runtimes.gatewayProfiles().profiles,
): Promise<string[]> {
  const wanted = await Promise.all(profiles.map((profile) => runtimes.isGatewayWanted(profile)));
  return notePausedGateways(profiles.filter((_, index) => wanted[index]));
}

/** Starts them again. Those that don't come up stay on the list, for the next start. */
export async function resumeGateways(runtimes: EngineRuntimes, paused: string[]): Promise<void> {
  const silent = await startAll(runtimes, paused);
  forgetPausedGateways(paused.filter((profile) => !silent.includes(profile)));
}

/** At the application's start: brings back those that nobody has stopped. */
export async function resumeOwedGateways(runtimes: EngineRuntimes): Promise<void> {
  if (enginePlace() !== 'local') return;
  const owed = await noteWantedGateways(runtimes);
  const silent = await startAll(runtimes, owed);
  if (isBackendUpdateInFlight()) return; // they are that run's by now
  forgetPausedGateways(owed.filter((profile) => !silent.includes(profile)));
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
