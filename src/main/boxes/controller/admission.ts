/** When a box may write, and how running engines take over what it wrote. Neither ever interrupts an answer. */
import { beginProfileRuntimeTransition } from '../../engine-state/index.ts';
import {
  claimGatewayOwnership,
  gatewayRootRetirementState,
  hasActiveRootGatewayWork,
  isGatewayAtWork,
  isGatewayRunning,
  listRootRetirementGatewayProfiles,
  restartGateway,
  stopGatewayAndWait,
  whenGatewaysGiveWay,
} from '../../gateway/index.ts';
import { type Activation, type Engines, isUsable, readVersion } from './activation.ts';

export type RestartOutcome = 'ready' | 'busy' | 'unknown' | 'failed';
type Write = 'update' | 'recovery' | 'disconnect';

const isTracked = (profile: string) => gatewayRootRetirementState(profile) === 'tracked';

/** Of one profile, or of all. A gateway that outlived the last run answers only once this run has adopted it. */
async function hasGatewayWork(repliesOnly: boolean, profile?: string): Promise<boolean> {
  const profiles = profile ? [profile] : listRootRetirementGatewayProfiles();
  const adopt = async (name: string) => (await isGatewayRunning(name)) && claimGatewayOwnership(name);
  await Promise.all(profiles.filter(isTracked).map(adopt));
  return hasActiveRootGatewayWork(repliesOnly, profile);
}

/** Holds the profiles' processes still until the answer is called; nothing when one of them is at work, or may be. */
export async function beginWrite(
  engines: Engines,
  write: Write,
  targets: string[],
  current: () => boolean,
): Promise<(() => void) | undefined> {
  if (engines.adopting || engines.chatWork() > 0) return undefined;
  const affected = () => [
    ...new Set([...targets, ...(write === 'disconnect' ? [] : listRootRetirementGatewayProfiles())]),
  ];
  const profiles = affected();
  const fences = profiles.map((profile) => beginProfileRuntimeTransition(profile));
  const release = () => {
    for (const fence of fences) fence?.release();
    engines.adopting = false;
  };
  engines.adopting = true;
  let isAdmitted = false;
  try {
    if (!fences.every(Boolean)) return undefined;
    await whenGatewaysGiveWay(); // One that hangs at its start would keep the box out for good.
    if (profiles.some((profile) => gatewayRootRetirementState(profile) === 'pending')) return undefined;
    // An engine that doesn't say what it does counts as at work.
    const isIdle = !(await isAtWork(engines, write, profiles).catch(() => true));
    const areAllFenced = affected().every((profile) => profiles.includes(profile));
    isAdmitted = isIdle && areAllFenced && engines.chatWork() === 0 && current();
  } finally {
    if (!isAdmitted) release();
  }
  return isAdmitted ? release : undefined;
}

async function isAtWork({ dashboards }: Engines, write: Write, profiles: string[]): Promise<boolean> {
  const questions =
    write === 'disconnect'
      ? profiles.flatMap((profile) => [
          dashboards.hasActiveDashboardWork(profile),
          isTracked(profile) && hasGatewayWork(false, profile),
        ])
      : [dashboards.hasActiveDashboardWork(), hasGatewayWork(write === 'update')];
  if ((await Promise.all(questions)).includes(true)) return true;
  // A recovery ends every process, and not every kind of work can be seen.
  return write === 'recovery' && (dashboards.hasDashboardRuntimeForAdoption() || profiles.some(isTracked));
}

function isProfileAtWork({ dashboards }: Engines, profile: string): Promise<boolean> {
  const hasDashboard = dashboards.hasDashboardRuntimeForAdoption(profile);
  return Promise.all([
    hasDashboard ? dashboards.hasActiveDashboardAdoptionWork(profile) : dashboards.hasActiveDashboardWork(profile),
    isTracked(profile) && hasGatewayWork(false, profile),
  ]).then((answers) => answers.includes(true));
}

/**
 * Whether another try is worth it. Holds nothing still, so asking again and again keeps no answer from beginning.
 * Rejects when that can't be told.
 */
export async function seemsIdle(engines: Engines, step: 'write' | 'restart', profile: string): Promise<boolean> {
  if (listRootRetirementGatewayProfiles().some((other) => gatewayRootRetirementState(other) === 'pending'))
    return false;
  return !(await (step === 'write' ? isAtWork(engines, 'update', []) : isProfileAtWork(engines, profile)));
}

async function stopServers({ dashboards }: Engines, profile: string): Promise<boolean> {
  const stops = [
    dashboards.stopDashboardAndKillWorkers({ kind: 'profile', profile }),
    dashboards.stopPrivateServer(profile),
  ];
  return (await Promise.all(stops)).every(({ clean }) => clean);
}

export async function retireDisconnectedProfiles(engines: Engines, profiles: string[]): Promise<boolean> {
  const stopGateway = (profile: string) =>
    gatewayRootRetirementState(profile) === 'none' || stopGatewayAndWait(profile);
  const stops = profiles.flatMap((profile) => [stopServers(engines, profile), stopGateway(profile)]);
  return (await Promise.all(stops)).every(Boolean);
}

export const hasRuntime = ({ dashboards }: Engines, profile: string) =>
  dashboards.hasDashboardRuntimeForAdoption(profile) || gatewayRootRetirementState(profile) !== 'none';

/** Restarts what runs of the profile, as long as its files still have the expected fingerprint. */
export async function restartRuntime(it: Activation, expected: string): Promise<RestartOutcome> {
  const { engines } = it;
  const { dashboards } = engines;
  const { profile } = it.state;
  const isAlive = () => isUsable(it) && !it.session.signal.aborted;
  if (engines.adopting || engines.chatWork() > 0 || !isAlive()) return 'busy';
  const fence = beginProfileRuntimeTransition(profile);
  if (!fence) return 'busy';
  engines.adopting = true;
  try {
    const current = () => isAlive() && readVersion(it) === expected;
    if (!current()) return 'failed';
    const hasDashboard = dashboards.hasDashboardRuntimeForAdoption(profile);
    const gateway = gatewayRootRetirementState(profile);
    if (gateway === 'pending') return 'busy';
    // A private server is tracked too. One that is down may never come up, and reads the present files if it does.
    const hasGateway = gateway === 'tracked' && (await isGatewayRunning(profile));
    const atWork = await isProfileAtWork(engines, profile).catch(() => undefined); // Unproved, which the pane says.
    if (atWork === undefined) return 'unknown';
    if (atWork || engines.chatWork() > 0) return 'busy';
    const isAsBefore =
      hasDashboard === dashboards.hasDashboardRuntimeForAdoption(profile) &&
      gateway === gatewayRootRetirementState(profile);
    if (!current() || !isAsBefore) return 'failed';

    if (!(await stopServers(engines, profile)) || !current()) return 'failed';
    // The servers took their time, and a messenger may have written meanwhile: then the change waits.
    let isNeeded = false;
    async function stillWanted(half: 'stop' | 'start'): Promise<boolean> {
      if (half === 'stop') isNeeded = await isGatewayAtWork(profile);
      return !isNeeded && current();
    }
    const isRestarted = !hasGateway || (await restartGateway(profile, { lease: fence, stillWanted }));
    isNeeded ||= !isRestarted && (await isGatewayAtWork(profile));
    if (!isRestarted && !isNeeded) return 'failed';
    if (hasDashboard && current()) {
      const { running, connection } = await dashboards.startDashboard(profile, undefined, fence, current);
      if (!running || !connection) return 'failed';
    }
    if (isNeeded) return 'busy';
    return current() ? 'ready' : 'failed';
  } finally {
    fence.release();
    engines.adopting = false;
  }
}
