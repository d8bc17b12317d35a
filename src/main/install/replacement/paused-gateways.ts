/**
 * Messengers and schedules fall silent without their gateway, so those that a replacement stops come back after it.
 * Their list lies on the disk meanwhile: the next start takes it up when this one is killed.
 */
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { enginePaths, isValidProfileName, safeWriteFile } from '../../engine-files/index.ts';
import type { EngineRuntimes } from './runtimes.ts';

const listFile = () => join(enginePaths.OSTREL_HOME, '.paused-gateways.json');

function readList(): string[] {
  try {
    return JSON.parse(readFileSync(listFile(), 'utf8')).filter(isValidProfileName);
  } catch {
    return []; // none are paused
  }
}

/** Notes which gateways run now, and gives them together with those that an earlier run still owes. */
export async function noteRunningGateways(runtimes: EngineRuntimes): Promise<string[]> {
  const { profiles } = runtimes.gatewayProfiles();
  const running = await Promise.all(profiles.map((profile) => runtimes.isGatewayRunning(profile)));
  const paused = [...new Set([...readList(), ...profiles.filter((_, index) => running[index])])];
  try {
    if (paused.length > 0) safeWriteFile(listFile(), JSON.stringify(paused));
  } catch (error) {
    console.warn('[gateway] the list of paused gateways is not on the disk:', error);
  }
  return paused;
}

/** Starts them again. While `over` says that the application ends, one that doesn't come up is left to the next start. */
export async function resumeGateways(runtimes: EngineRuntimes, over: () => boolean, paused = readList()) {
  if (paused.length === 0) return;
  const resume = async (profile: string) =>
    (await runtimes.isGatewayRunning(profile)) || runtimes.restartGateway(profile);
  const results = await Promise.allSettled(paused.map(resume));
  const silent = paused.filter((_, index) => results[index]?.status !== 'fulfilled' || !results[index].value);
  if (silent.length > 0) console.warn('[gateway] not started again after the engine was replaced:', silent.join(', '));
  if (silent.length === 0 || !over()) rmSync(listFile(), { force: true });
}
