/*
 * Decides whether this run may control the gateway that a profile's record names. The checks go
 * from the record to the port, then to the live process and last to the owner, and the first that
 * fails gives its refusal code. One Inspection carries the record and the sidecar's text through
 * proveProcess and settleOwner, so both judge the same state. Only settleOwner writes, and only
 * when adoption is allowed; it therefore comes after all proof about the process.
 */
import type { GatewayOwnershipCode } from '../../../shared/engine/gateway.ts';
import { differsByClockChange, inspectAccountBrowserProcess, type ProcessMark } from '../../processes/index.ts';
import { profileHome } from '../../profile-paths/index.ts';
import { isGatewayCommandLine, realInterpreter } from '../command.ts';
import { getProfilePort } from '../ports.ts';
import {
  type GatewayOwnerSidecar,
  type GatewayPlace,
  gatewayOwnerSidecarPath,
  NOT_STARTED_YET,
  newGatewayOwnerSidecar,
  readGatewayOwnerSidecar,
  sidecarMatchesGateway,
} from '../records/owner-sidecar.ts';
import {
  type GatewayPidRecord,
  gatewayRecordProfileMatches,
  isPositiveWhole,
  sameOwnershipPath,
  selectedProfile,
} from '../records/pid-record.ts';
import { writeGatewayOwnerCas } from '../records/swap.ts';
import { type GatewayChild, type GatewayRun, liveChild } from '../run.ts';
import { candidateMatchesRuntime, type DiagnosticPhase } from './candidate.ts';
import { belongsToThisRun, currentDesktopOwnershipIdentity, livingOwnerRefusal } from './owner.ts';
import { gatewayState, isOnlyListener, lookAtRecordedGateway } from './recorded-gateway.ts';
import { type GatewayOwnershipResult, refused } from './result.ts';
import { gatewayProcessPairMismatch } from './windows-pair.ts';

export interface InspectionOptions {
  /** A gateway without a living owner becomes this run's. */
  allowAdoption?: boolean;
  /** The process that has to be the gateway. */
  candidate?: GatewayChild;
  /**
   * Only labels the log rows of the candidate check; it has no part in the decision.
   */
  diagnosticPhase?: DiagnosticPhase;
  port?: number;
}

interface Inspection extends InspectionOptions {
  run: GatewayRun;
  place: GatewayPlace;
  record: GatewayPidRecord;
  /** The sidecar, read once for the whole decision. */
  raw?: string;
  sidecar?: GatewayOwnerSidecar;
}

/**
 * Proves that the recorded process is this profile's gateway, alone on its port, and this run's. Every doubt refuses.
 * The caller has the profile's turn.
 */
export async function inspectGatewayOwnership(
  run: GatewayRun,
  profile: string,
  options: InspectionOptions = {},
): Promise<GatewayOwnershipResult> {
  const { state, entry } = await lookAtRecordedGateway(run.probe, profile);
  // An 'unknown' state isn't refused yet: the record checks below need no probe, and a mismatch
  // there tells more than a timeout.
  if (!entry || state === 'gone') return refused('not-running');
  const { pid, record } = entry;
  const home = profileHome(profile);
  if (!record) return refused('pid-record-invalid', pid);
  if (!sameOwnershipPath(record.ostrel_home, home, run.platform)) return refused('home-mismatch', pid);
  // Some engines take the profile option out of their arguments before they record them.
  const profileLess =
    profile !== 'default' &&
    selectedProfile(record.argv) === undefined &&
    gatewayRecordProfileMatches(record, 'default');
  // A record without the option reads as one of 'default'. For a profile 'work' it is let through
  // here, and proveProcess then has to find the proof in the live process.
  if (!profileLess && !gatewayRecordProfileMatches(record, profile)) return refused('profile-mismatch', pid);
  if (state === 'unknown') return refused('probe-timeout', pid);

  const place = { profile, home, port: options.port ?? getProfilePort(profile) };
  const alone = await isOnlyListener(run.probe, place.port, pid);
  // null means that the probe had no answer, false that the port isn't this pid's alone.
  if (!alone) return refused(alone === null ? 'probe-timeout' : 'port-owner-mismatch', pid);

  const inspection = { ...options, run, place, record, ...readGatewayOwnerSidecar(gatewayOwnerSidecarPath(profile)) };
  const proved = await proveProcess(inspection, profileLess);
  if (typeof proved === 'string') return refused(proved, pid);
  const code = await settleOwner(inspection);
  if (code !== 'owned' && code !== 'legacy-adopted') return refused(code, pid);
  // A string has been refused above, so what is left of the proof is a launcher's mark or
  // undefined, and spreading undefined adds no field.
  return { controllable: true, code, pid, ...(proved && { inheritedLauncher: proved }) };
}

/** A code refuses; a mark is the launcher of an inherited gateway. */
type Proof = GatewayOwnershipCode | ProcessMark | undefined;

async function proveProcess(inspection: Inspection, profileLess: boolean): Promise<Proof> {
  const { run, place, record, sidecar, allowAdoption, diagnosticPhase } = inspection;
  const onWindows = run.platform === 'win32';
  // On Windows this run's own live child stands in when the caller names no candidate, since a
  // record without the profile can't tell whose gateway it is.
  const candidate = inspection.candidate ?? (onWindows && profileLess ? liveChild(run, place.profile) : undefined);
  if (candidate) {
    if (!(await candidateMatchesRuntime(run, place.profile, candidate, record.pid, diagnosticPhase))) {
      return 'ownership-drift';
    }
    if (candidate.proc.pid !== record.pid) return undefined; // the pair check has seen both command lines
  }
  // The recorded arguments named this profile and have been matched already, so no further look at
  // the process is needed.
  if (!profileLess) return undefined;
  if (onWindows && !candidate && allowAdoption && sidecar) return proveInheritedPair(inspection, sidecar);
  return proveCommandLine(inspection);
}

/**
 * Proves a gateway whose launcher this run doesn't hold as a child. The sidecar must fit the
 * record and its owner must be this run or have ended before the pair is looked up, starting from
 * the runtime's pid alone.
 */
async function proveInheritedPair({ run, place, record }: Inspection, sidecar: GatewayOwnerSidecar): Promise<Proof> {
  if (!sidecarMatchesGateway(sidecar, record, place)) return 'ownership-drift';
  const refusal = belongsToThisRun(run, sidecar) ? undefined : await livingOwnerRefusal(run.probe, sidecar);
  if (refusal) return refusal;
  const pair = await run.probe.getGatewayProcessPair?.(null, record.pid);
  if (!pair?.launcher || !pair.runtime) return 'probe-timeout';
  const { pid, startTime } = pair.launcher;
  // A process can't be its own launcher, and without a usable pid and start there would be no mark
  // to return.
  const isLauncher = isPositiveWhole(pid) && pid !== record.pid && isPositiveWhole(startTime);
  const launcher = { pid, startTime };
  // The anchor comes from the pair itself and names no parent, unlike that of
  // candidateMatchesRuntime, which knows the process it started.
  return isLauncher && !gatewayProcessPairMismatch(place.profile, record, pair, launcher)
    ? launcher
    : 'ownership-drift';
}

/**
 * The live arguments decide here, because the recorded ones lack the profile. Where they or the
 * real interpreter can't be found, the answer is a timeout and not a mismatch.
 */
async function proveCommandLine({ run, place, record }: Inspection): Promise<Proof> {
  const seen = await inspectAccountBrowserProcess(record.pid, undefined, run.probe);
  if (!seen || seen === 'dead') return 'probe-timeout';
  // Setting the clock can shift the start that is read for the same process, so a difference that
  // such a change explains is accepted.
  if (seen.start !== record.start_time && !differsByClockChange(seen.start, record.start_time)) return 'pid-reused';
  const real = realInterpreter();
  if (!real) return 'probe-timeout';
  return isGatewayCommandLine(seen.argv, place.profile, real) ? undefined : 'profile-mismatch';
}

async function settleOwner(inspection: Inspection): Promise<GatewayOwnershipCode> {
  const { run, place, record, raw, sidecar, allowAdoption } = inspection;
  const identity = await currentDesktopOwnershipIdentity(run);
  if (!identity) return 'probe-timeout';
  // Text that gives no sidecar is refused, so that adoption doesn't overwrite an owner that can't
  // be read.
  if (raw && !sidecar) return 'ownership-drift';
  const matches = !!sidecar && sidecarMatchesGateway(sidecar, record, place);
  if (sidecar && !matches) {
    // The engine's own restart puts a new gateway beside the sidecar of the one before.
    const before = await gatewayState(run.probe, place.profile, sidecar.gatewayPid, sidecar.gatewayStartTime);
    // 'unknown' refuses as well: while the earlier gateway may still run, its sidecar isn't
    // replaced.
    if (before !== 'gone') return 'ownership-drift';
  }

  const ours = belongsToThisRun(run, sidecar);
  // A sidecar of this run needs no such question, as its owner is the process that asks.
  const refusal = sidecar && !ours && (await livingOwnerRefusal(run.probe, sidecar));
  if (refusal) return refusal;

  const path = gatewayOwnerSidecarPath(place.profile);
  // Others may have changed the file during the awaits above, so ownership holds only if its text
  // is still the one that was judged.
  if (ours && matches) return readGatewayOwnerSidecar(path).raw === raw ? 'owned' : 'ownership-drift';
  // Reached without a sidecar, with one whose owner has ended, or with this run's own for a
  // gateway that is gone.
  if (!allowAdoption) return 'owner-unknown';
  // The new owner, pid and place win over the old fields in the merge, while settings and
  // credentials identity remain. The version is put back because gatewayOwnerRuntimeIdentity reads
  // the identity only at version 2. A sidecar of another gateway that had started is dropped
  // whole, since its settings were not this one's.
  const adopted = newGatewayOwnerSidecar(identity, record, place);
  // What the gateway was started with stays known, also when the run that started it has ended before it came up.
  const kept =
    sidecar && (matches || sidecar.gatewayPid === NOT_STARTED_YET.pid)
      ? { ...sidecar, ...adopted, version: sidecar.version }
      : adopted;
  // The text read at the start goes along as the expected content, so if two runs adopt at once,
  // the one that finds it changed gets 'adoption-race'.
  const written = writeGatewayOwnerCas(path, kept, raw);
  return written === 'written' ? 'legacy-adopted' : 'adoption-race';
}
