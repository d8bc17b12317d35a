/** Whether a process that this run started is the gateway that the engine recorded. */
import { isPositiveWhole, readPidFileEntry } from '../records/pid-record.ts';
import { type GatewayChild, type GatewayRun, isChildProcessAlive } from '../run.ts';
import type { GatewayOwnershipResult } from './result.ts';
import { gatewayProcessPairMismatch } from './windows-pair.ts';

export type DiagnosticPhase = 'matcher' | 'post-health';

/**
 * A refused result, or one without a pid, fails before any process is looked at.
 */
export async function candidateMatchesGateway(
  run: GatewayRun,
  profile: string,
  candidate: GatewayChild,
  { controllable, pid }: GatewayOwnershipResult,
): Promise<boolean> {
  return controllable && pid !== undefined && candidateMatchesRuntime(run, profile, candidate, pid);
}

/**
 * The started process may be only the launcher of the one the engine records. Equal pids settle it
 * at once; otherwise the two must be proved to be a pair, which needs a probe that can look pairs
 * up.
 */
export async function candidateMatchesRuntime(
  { probe }: GatewayRun,
  profile: string,
  candidate: GatewayChild,
  runtimePid: number,
  phase: DiagnosticPhase = 'matcher',
): Promise<boolean> {
  const { proc, launcherStart } = candidate;
  if (runtimePid === proc.pid) return true;
  if (!probe.getGatewayProcessPair) return false;

  const record = readPidFileEntry(profile)?.record;
  // The outcomes of the pair check end here, so each leaves its cause in the log, and only
  // 'pair-verified' gives true.
  const found = (cause: string, runtimeStart = record?.start_time) => {
    recordGatewayStartDiagnostic(candidate, phase, cause, runtimePid, runtimeStart);
    return cause === 'pair-verified';
  };
  if (launcherStart === undefined) return found('launcher-start-unavailable');
  // Once the launcher has ended, its pid no longer vouches for anything, and a record of another
  // pid can't describe this runtime.
  if (record?.pid !== runtimePid || !isChildProcessAlive(proc)) return found('candidate-record-unavailable');
  const pair = await probe.getGatewayProcessPair(proc.pid, runtimePid);
  if (!pair?.launcher || !pair.runtime) return found('pair-unavailable');

  // Ties the launcher to this process as its parent and to the start noted for it, so a reused pid
  // doesn't pass.
  const anchor = { pid: proc.pid, parent: process.pid, startTime: launcherStart };
  const cause = gatewayProcessPairMismatch(profile, record, pair, anchor, (row) =>
    logOnce(candidate, '[gateway-argv-diagnostic]', { phase, ...row }),
  );
  // The start is kept with the pid, because the pid alone could later mean another process.
  if (!cause) candidate.boundRuntime = { pid: runtimePid, startTime: record.start_time };
  return found(cause ?? 'pair-verified', pair.runtime.startTime);
}

export function recordGatewayStartDiagnostic(
  candidate: GatewayChild,
  phase: DiagnosticPhase,
  cause: string,
  runtimePid: number | undefined,
  runtimeStart?: number,
): void {
  // JSON.stringify drops undefined but keeps null, so the row has the same keys whatever is known.
  const shown = (value: unknown) => (isPositiveWhole(value) ? value : null);
  logOnce(candidate, '[gateway-ownership-diagnostic]', {
    phase,
    cause,
    launcherPid: shown(candidate.proc.pid),
    runtimePid: shown(runtimePid),
    launcherStart: shown(candidate.launcherStart),
    runtimeStart: shown(runtimeStart),
    verified: cause === 'pair-verified',
  });
}

/**
 * The seen rows belong to the child: repeated checks with the same outcome log once, a new cause
 * or a new child logs again.
 */
function logOnce({ diagnosticSeen }: GatewayChild, tag: string, row: object): void {
  const text = JSON.stringify(row);
  if (!diagnosticSeen.has(text)) console.warn(tag, text);
  diagnosticSeen.add(text);
}
