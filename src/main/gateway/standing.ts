/** What the user is told of a gateway: one that this application brings back by itself isn't stopped. */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { textWhenFree } from '../../platform/files/index.ts';
import type { GatewayStartResult } from '../../shared/engine/gateway.ts';
import { fieldsOf } from '../../shared/record.ts';
import { profileHome } from '../profile-paths/index.ts';
import { parseJson } from '../shared-files/index.ts';
import { isGatewayRunning } from './ownership/vacancy.ts';
import { gatewayWish } from './records/notes.ts';
import type { GatewayRun } from './run.ts';

/**
 * Of one that is down: somebody has ended it in an orderly way, from a terminal perhaps, or to remove the package. One that
 * crashed while it connected has written nothing yet, and what stands there is of an earlier one.
 */
export function isStoppedElsewhere(run: GatewayRun, profile: string): boolean {
  const since = run.upSince.get(profile);
  if (since === undefined || run.duties.has(profile)) return false;
  const file = join(profileHome(profile), 'gateway_state.json');
  try {
    return statSync(file).mtimeMs > since && fieldsOf(parseJson(textWhenFree(file))).gateway_state === 'stopped';
  } catch {
    return false; // an engine that says nothing has crashed
  }
}

const isComingBack = (run: GatewayRun, profile: string): boolean =>
  run.gatewayRestartByProfile.has(profile) ||
  (gatewayWish(profile) === 'wanted' && !run.duties.failureOf(profile) && !isStoppedElsewhere(run, profile));

/** After a failure, a further try of the keeper's counts only once it has succeeded. */
const isTriedAgain = (run: GatewayRun, profile: string) =>
  run.gatewayStartByProfile.has(profile) && run.duties.failureOf(profile) !== undefined;

/** Whether it runs, or pauses for work of the application's own. */
export const isGatewayUp = async (run: GatewayRun, profile: string): Promise<boolean> =>
  // Asked twice, as below: it may begin while the process is looked for.
  isComingBack(run, profile) ||
  (!isTriedAgain(run, profile) && (await isGatewayRunning(run, profile))) ||
  isComingBack(run, profile);

/** Whether it stays down until somebody starts it, or what keeps it down is mended. */
export async function isGatewayStopped(run: GatewayRun, profile: string): Promise<boolean> {
  const isStarting = () => run.gatewayStartByProfile.has(profile) && !isTriedAgain(run, profile);
  return !(isStarting() || (await isGatewayUp(run, profile)) || isStarting());
}

/** Of one that is to run and stays down: why. */
export function whyGatewayIsDown(run: GatewayRun, profile: string): GatewayStartResult | undefined {
  if (gatewayWish(profile) !== 'wanted') return undefined;
  const elsewhere = { success: false, running: false, error: 'gateway-stopped-elsewhere' };
  return run.duties.failureOf(profile) ?? (isStoppedElsewhere(run, profile) ? elsewhere : undefined);
}
