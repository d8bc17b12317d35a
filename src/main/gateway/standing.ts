/** What the user is told of a gateway: one that this application brings back by itself isn't stopped. */
import { isBackendUpdateInFlight, isProfileRuntimeTransitioning } from '../engine-state/index.ts';
import { isGatewayRunning } from './ownership/vacancy.ts';
import { pausedGateways } from './records/notes.ts';
import type { GatewayRun } from './run.ts';

const isComingBack = (run: GatewayRun, profile: string): boolean =>
  run.gatewayRestartByProfile.has(profile) ||
  [...run.expectedBack.values()].includes(profile) ||
  // Whoever changes the engine pays the debt afterwards.
  ((isBackendUpdateInFlight() || isProfileRuntimeTransitioning(profile)) && pausedGateways.has(profile));

/** Whether it runs, or pauses for work of the application's own. */
export const isGatewayUp = async (run: GatewayRun, profile: string): Promise<boolean> =>
  // Asked twice, as below: it may begin while the process is looked for.
  isComingBack(run, profile) || (await isGatewayRunning(run, profile)) || isComingBack(run, profile);

/** Whether it stays down until somebody starts it. */
export async function isGatewayStopped(run: GatewayRun, profile: string): Promise<boolean> {
  const isStarting = () => run.gatewayStartByProfile.has(profile);
  return !(isStarting() || (await isGatewayUp(run, profile)) || isStarting());
}

/** By the time that `until` has ended, it runs again or is stopped for good. */
export function expectBack<T>(run: GatewayRun, profile: string, until: Promise<T>): Promise<T> {
  const expected = until.finally(() => run.expectedBack.delete(expected));
  run.expectedBack.set(expected, profile);
  return expected;
}
