/** How others tell the keeper of a gateway that is to run, and hear of its return. */
import { setTimeout as wait } from 'node:timers/promises';
import { gatewayLogPath } from '../command.ts';
import { gatewayWish, noteWish } from '../records/notes.ts';
import type { GatewayRun } from '../run.ts';

/** Whoever holds the keeper back may be waiting for the asker in turn. */
const RETURN_PATIENCE_MS = 60_000;

/** A start that takes longer may hang on the settings of its moment. */
const SLOW_MS = 30_000;

/** For whoever has just ended a gateway, or tried to. */
export function callKeeper(run: GatewayRun, profile: string): void {
  if (gatewayWish(profile) !== 'wanted') return;
  run.duties.add(profile, performance.now());
  run.callKeeper();
}

/** For whoever finds a gateway gone: one that was up, and that nobody here has ended, has crashed. */
export function noteEnd(run: GatewayRun, profile: string): void {
  const since = run.upSince.get(profile);
  if (since === undefined) return;
  const logPath = gatewayLogPath(profile);
  const failure = { success: false, running: false, error: 'crashed', code: 'owner-unknown', logPath } as const;
  run.duties.ended(profile, { since, lasted: Date.now() - since, failure }, performance.now());
  run.callKeeper();
}

/** It runs from now on, for as long as its user doesn't stop it. */
export function wantGateway(run: GatewayRun, profile: string): void {
  noteWish(profile, 'wanted');
  callKeeper(run, profile);
}

/** For one that couldn't be started, or hangs once more: what kept it down may be mended now. */
export function retryGateway(run: GatewayRun, profile: string): void {
  const now = performance.now();
  run.duties.hurry(now, profile);
  const start = run.gatewayStartByProfile.get(profile);
  if (start?.terms.givesWay) {
    start.terms.givesWay = () => performance.now() - start.began > SLOW_MS;
    run.duties.add(profile, now);
  }
  run.callKeeper();
}

/** Whether the keeper's next start of the gateway succeeds. */
export async function whenBack(run: GatewayRun, profile: string): Promise<boolean> {
  if (gatewayWish(profile) !== 'wanted') return false;
  const back = run.awaited.get(profile) ?? Promise.withResolvers<boolean>();
  run.awaited.set(profile, back);
  callKeeper(run, profile);
  for (;;) {
    const isBack = await Promise.race([back.promise, wait(RETURN_PATIENCE_MS, undefined, { ref: false })]);
    if (isBack !== undefined) return isBack;
    if (!run.gatewayStartByProfile.has(profile)) return false;
  }
}

export function tellAwaiting(run: GatewayRun, profile: string, isBack: boolean): void {
  run.awaited.get(profile)?.resolve(isBack);
  run.awaited.delete(profile);
}
