/** The one way in which the application ends a gateway for a reason of its own: once the gateway says that it is idle. */
import { isProfileRuntimeTransitioning, isRemoteMode } from '../engine-state/index.ts';
import {
  isGatewayAtWork,
  isGatewayRunning,
  isGatewayWanted,
  outdatedGateways,
  restartGateway,
  retryGateway,
} from '../gateway/index.ts';
import { createRenewals, type RenewalResult } from './renewal.ts';

/** Each look asks the system who listens. */
const POLL_MS = 1000;
const SLOWEST_MS = 10_000;

let isEnding = false;

const renewals = createRenewals({
  isAtWork: isGatewayAtWork,
  async renew(profile, isIdle) {
    // A start since the change has read it, and a later one will.
    if (!outdatedGateways.has(profile) || !(await isGatewayRunning(profile))) return 'renewed';
    let wasIdle = true;
    async function stillWanted(): Promise<boolean> {
      wasIdle = (await isIdle()) && !isEnding;
      return wasIdle;
    }
    if (await restartGateway(profile, { stillWanted })) return 'renewed';
    if (!wasIdle || isProfileRuntimeTransitioning(profile) || (await isGatewayAtWork(profile))) return 'busy';
    return isGatewayWanted(profile) ? 'failed' : 'renewed'; // its user has stopped it meanwhile
  },
  pollMs: POLL_MS,
  slowestMs: SLOWEST_MS,
});

/** For the end of the application: a gateway that runs goes on, and the next run renews it. */
export function endGatewayRenewals(): void {
  isEnding = true;
}

/** Puts a saved setting in force, if the profile has a gateway. What still waits when the application ends, its next run does. */
export async function renewGatewayWhenIdle(profile: string): Promise<RenewalResult> {
  outdatedGateways.add(profile);
  retryGateway(profile);
  return isRemoteMode() ? 'waiting' : renewals.renewWhenIdle(profile);
}

export const { isWaiting: isGatewayRenewalWaiting, whenRenewed: whenGatewayRenewed } = renewals;

/** For what nobody has changed in the window: a gateway that somebody runs from a terminal goes on as it was started. */
export const renewOwnGateway = (profile: string) => isGatewayWanted(profile) && renewGatewayWhenIdle(profile);

/** Renews what earlier runs have left to do, or what changed while an engine elsewhere was connected. */
export function takeUpGateways(): void {
  if (isRemoteMode()) return;
  for (const profile of outdatedGateways.all().filter(isGatewayWanted)) void renewals.renewWhenIdle(profile);
}
