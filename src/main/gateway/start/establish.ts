import { setTimeout as wait } from 'node:timers/promises';
import type { GatewayOwnershipCode, GatewayStartResult } from '../../../shared/engine/gateway.ts';
import { backendUpdateGeneration, isBackendUpdateInFlight, setBackendSelfCheck } from '../../engine-state/index.ts';
import { endProcessTrees } from '../../processes/index.ts';
import { captureRootLease } from '../../roots/index.ts';
import { answersHealth, localApiUrl } from '../api-address.ts';
import { gatewayLogPath } from '../command.ts';
import { recordGatewayStartDiagnostic } from '../ownership/candidate.ts';
import { type InspectionOptions, inspectGatewayOwnership } from '../ownership/inspect.ts';
import { recordGatewayOwnerRuntimeIdentity, removeCurrentGatewayOwnerSidecar } from '../ownership/owner.ts';
import { lookAtRecordedGateway } from '../ownership/recorded-gateway.ts';
import { getProfilePort } from '../ports.ts';
import { removeGatewayPidCas } from '../records/swap.ts';
import { type GatewayChild, type GatewayRun, isChildProcessAlive } from '../run.ts';
import { forgetGatewayChild } from '../spawn.ts';
import { failedStart, isGivenUp, type StartTerms } from './candidate.ts';

export interface Patience {
  timeoutMs: number;
  pollMs: number;
}

/** The engine has not yet written its record or bound its port; every other refusal is final. */
const STILL_COMING: GatewayOwnershipCode[] = [
  'not-running',
  'pid-record-invalid',
  'port-owner-mismatch',
  'probe-timeout',
];
/** Looking for a record that isn't there costs nothing, and it appears at any moment. */
const NO_RECORD_PAUSE_MS = 15;
/** One that listens has read all that is slow to read. */
const MOST_SILENCE_MS = 20_000;

/** The second half of a start: waits until the process is the recorded gateway and answers. Else nothing of it is left. */
export async function establishGatewayStartCandidate(
  run: GatewayRun,
  profile: string,
  candidate: GatewayChild,
  patience: Patience,
  terms: StartTerms,
): Promise<GatewayStartResult> {
  const generation = backendUpdateGeneration();
  const sameEngine = captureRootLease(() => isBackendUpdateInFlight() || backendUpdateGeneration() !== generation);
  let result: GatewayStartResult | undefined;
  try {
    result = await awaitCandidate(run, profile, candidate, patience, terms);
  } finally {
    if (!result?.success) await run.inTurn(profile, () => cleanupGatewayStartCandidate(run, profile, candidate));
  }
  if (result.success) {
    run.availability.setApiCacheFor(profile, true);
    setBackendSelfCheck(sameEngine, { startup: 'started' });
    for (const listener of run.startListeners) listener(profile);
  }
  return { ...result, logPath: gatewayLogPath(profile) };
}

async function awaitCandidate(
  run: GatewayRun,
  profile: string,
  candidate: GatewayChild,
  { timeoutMs, pollMs }: Patience,
  terms: StartTerms,
): Promise<GatewayStartResult> {
  const drifted = (error: string) => failedStart(error, { code: 'ownership-drift' });
  if (!candidate.proc.pid) return drifted('Gateway start did not create an identifiable candidate process');
  const port = getProfilePort(profile);
  const inspect = (options: InspectionOptions) =>
    run.inTurn(profile, () => inspectGatewayOwnership(run, profile, { candidate, port, ...options }));

  const deadline = performance.now() + timeoutMs;
  let code: GatewayOwnershipCode = 'not-running';
  while (performance.now() < deadline && isChildProcessAlive(candidate.proc) && !isGivenUp(run, terms)) {
    const ownership = await inspect({ allowAdoption: true });
    code = ownership.code;
    if (!ownership.controllable && !STILL_COMING.includes(code)) break;
    if (ownership.controllable && (await answersHealth(localApiUrl(port)))) {
      // Whoever answered has to be the same process still.
      const confirmed = await inspect({ diagnosticPhase: 'post-health' });
      if (confirmed.controllable) {
        return recordGatewayOwnerRuntimeIdentity(run, profile, ownership.pid, candidate)
          ? { success: true, running: true, code }
          : drifted('Gateway start could not persist managed runtime ownership identity');
      }
      recordGatewayStartDiagnostic(candidate, 'post-health', confirmed.code, confirmed.pid);
      code = confirmed.code === 'probe-timeout' ? confirmed.code : 'ownership-drift';
      if (code === 'ownership-drift') break;
    }
    await wait(code === 'not-running' ? Math.min(pollMs, NO_RECORD_PAUSE_MS) : pollMs);
  }
  if (code === 'not-running') code = 'owner-unknown';
  return failedStart(`Gateway start could not establish authoritative ownership: ${code}`, { code });
}

/** By force if need be: a process that never wrote its record could not be found again by any later stop. */
async function cleanupGatewayStartCandidate(run: GatewayRun, profile: string, candidate: GatewayChild): Promise<void> {
  const { proc, boundRuntime } = candidate;
  run.upSince.delete(profile);
  await endProcessTrees(
    () => (isChildProcessAlive(proc) ? [proc.pid] : []),
    () => void (isChildProcessAlive(proc) && proc.kill()),
  );
  removeCurrentGatewayOwnerSidecar(run, profile, proc.pid);
  const { state, entry } = await lookAtRecordedGateway(run.probe, profile);
  if (state === 'gone' && [proc.pid, boundRuntime?.pid].includes(entry.pid)) {
    removeGatewayPidCas(entry);
    removeCurrentGatewayOwnerSidecar(run, profile, entry.pid);
  }
  forgetGatewayChild(run, profile, candidate);
}

/** A gateway that was found running counts once it answers, and is still this run's. */
export async function awaitRunningGateway(
  run: GatewayRun,
  profile: string,
  found: GatewayStartResult,
  { timeoutMs, pollMs }: Patience,
): Promise<GatewayStartResult> {
  const port = getProfilePort(profile);
  const deadline = performance.now() + Math.min(timeoutMs, MOST_SILENCE_MS);
  do {
    const { controllable, code } = await run.inTurn(profile, () =>
      inspectGatewayOwnership(run, profile, { allowAdoption: true, port }),
    );
    const isUnanswered = code === 'probe-timeout' && performance.now() + pollMs < deadline;
    if (!controllable && !isUnanswered) {
      const error = `Existing gateway ownership changed before readiness: ${code}`;
      return { ...found, success: false, running: code !== 'not-running', code, error };
    }
    if (controllable && (await answersHealth(localApiUrl(port)))) {
      run.availability.setApiCacheFor(profile, true);
      return { ...found, code };
    }
    await wait(pollMs);
  } while (performance.now() < deadline);
  const error = 'Existing gateway ownership is authoritative but /health did not become ready';
  return { ...found, success: false, code: 'health-timeout', error };
}
