/**
 * Messengers and schedules fall silent without their gateway, so those that a replacement or an import stops come back
 * after it. Their list lies on the disk meanwhile: the next start takes it up when this one is killed.
 */
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { isBackendUpdateInFlight } from '../../engine-state/index.ts';
import { enginePaths, isValidProfileName } from '../../profile-paths/index.ts';
import { safeWriteFile } from '../../shared-files/index.ts';
import type { EngineRuntimes } from './runtimes.ts';

const listFile = () => join(enginePaths.OSTREL_HOME, '.paused-gateways.json');

function readList(): string[] {
  try {
    return JSON.parse(readFileSync(listFile(), 'utf8')).filter(isValidProfileName);
  } catch {
    return []; // none are paused
  }
}

function writeList(profiles: string[]): void {
  try {
    if (profiles.length > 0) safeWriteFile(listFile(), JSON.stringify(profiles));
    else rmSync(listFile(), { force: true });
  } catch (error) {
    console.warn('[gateway] the list of paused gateways is not on the disk:', error);
  }
}

/** Notes which gateways run now, and gives them together with those that an earlier run still owes. */
export async function noteRunningGateways(
  runtimes: EngineRuntimes,
  profiles = runtimes.gatewayProfiles().profiles,
): Promise<string[]> {
  const running = await Promise.all(profiles.map((profile) => runtimes.isGatewayRunning(profile)));
  const paused = [...new Set([...readList(), ...profiles.filter((_, index) => running[index])])];
  writeList(paused);
  return paused;
}

/** Starts them again. Those that don't come up stay on the list, for the next start. */
export async function resumeGateways(runtimes: EngineRuntimes, paused: string[]): Promise<void> {
  if (paused.length > 0) writeList(await startAll(runtimes, paused));
}

/** Starts those that the last run of the application still owes, and then forgets them. */
export async function resumeOwedGateways(runtimes: EngineRuntimes): Promise<void> {
  const owed = readList();
  if (owed.length === 0) return;
  await startAll(runtimes, owed);
  if (!isBackendUpdateInFlight()) writeList([]); // else the list is that run's by now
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
