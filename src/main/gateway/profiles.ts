/** Which profiles of this data root have a gateway, or a trace of one. */
import { readdirSync } from 'node:fs';
import { isRelaunchPending } from '../accounts/index.ts';
import { enginePaths, isValidNamedProfileName } from '../profile-paths/index.ts';
import { isMissing } from '../roots/index.ts';
import { tellAwaiting } from './keeper/wake.ts';
import { hasGatewayRecords, isGatewayRunning } from './ownership/vacancy.ts';
import type { GatewayRun } from './run.ts';

const trackedProfiles = (run: GatewayRun) => [
  ...run.gatewayProcesses.keys(),
  ...run.appStartedProfiles,
  ...run.privateServerByProfile.keys(),
  ...run.privateServerClients.keys(),
];

/** Throws when the folder of profiles can't be read, unless somebody wants to hear of that instead. */
export function listLocalGatewayProfiles(
  run: GatewayRun,
  includeTracked = false,
  onUnavailable?: () => void,
): string[] {
  let named: string[] = [];
  try {
    const entries = readdirSync(enginePaths.PROFILES_DIR, { withFileTypes: true });
    named = entries.filter((entry) => !entry.isFile() && isValidNamedProfileName(entry.name)).map(({ name }) => name);
  } catch (error) {
    if (!isMissing(error) && !onUnavailable) throw error;
    if (!isMissing(error)) onUnavailable?.();
  }
  return [...new Set(['default', ...named, ...(includeTracked ? trackedProfiles(run) : [])])];
}

/** Sorted; a folder that can't be read leaves those that this run knows of. */
export async function profilesWhere(run: GatewayRun, holds: (run: GatewayRun, profile: string) => Promise<boolean>) {
  const profiles = listLocalGatewayProfiles(run, true, () => {}).sort((a, b) => a.localeCompare(b));
  const answers = await Promise.all(profiles.map((profile) => holds(run, profile)));
  return profiles.filter((_, index) => answers[index]);
}

export const runningGatewayProfiles = (run: GatewayRun) => profilesWhere(run, isGatewayRunning);

/** Throws when the profile's home can't be looked at. */
export const hasTrackedGatewayForInstall = (run: GatewayRun, profile: string) =>
  trackedProfiles(run).includes(profile) || hasGatewayRecords(profile);

export const isStartPending = (run: GatewayRun, profile: string) =>
  run.gatewayStartByProfile.has(profile) || run.gatewayRestartByProfile.has(profile);

/**
 * For whoever is about to end all gateways, and holds them then: starts that nobody has asked for give up, and in a root that
 * is being left all do. Resolves when they have ended.
 */
export async function whenGatewaysGiveWay(run: GatewayRun): Promise<void> {
  const starts = [...run.gatewayStartByProfile.values()].filter(({ terms }) => terms.givesWay || isRelaunchPending());
  run.restWanted += 1;
  for (const profile of run.awaited.keys()) tellAwaiting(run, profile, false);
  try {
    const underWay = [...starts, ...run.gatewayRestartByProfile.values()];
    await Promise.allSettled([run.gatewayRestartQueueTail, ...underWay.map(({ outcome }) => outcome)]);
  } finally {
    run.restWanted -= 1;
  }
}

export function listRootRetirementGatewayProfiles(run: GatewayRun): string[] {
  const pending = [...run.gatewayStartByProfile.keys(), ...run.gatewayRestartByProfile.keys()];
  return [...new Set([...listLocalGatewayProfiles(run, true), ...pending])];
}

export function gatewayRootRetirementState(run: GatewayRun, profile: string): 'pending' | 'tracked' | 'none' {
  if (isStartPending(run, profile)) return 'pending';
  return hasTrackedGatewayForInstall(run, profile) ? 'tracked' : 'none';
}
