/** The ways in which the engine's program is replaced. Each ends with an engine that was seen to start, or with the old one. */
import { statfs } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import type { AppWindow } from '../../../platform/types.ts';
import { completeFirstInstallConfig, reserveFirstInstallConfig } from '../../cloud/index.ts';
import { isBackendUpdateInFlight, markBackendUpdateInFlight, setBackendSelfCheck } from '../../engine-state/index.ts';
import { enginePaths } from '../../profile-paths/index.ts';
import type { RootLease } from '../../roots/index.ts';
import { cancelLocalSpeechPreparation, prepareLocalSpeech } from '../../voice/index.ts';
import { recordDiagnosticChildNotRetired } from '../attempt-log/index.ts';
import { type InstallRunParts, runInstall } from '../installer/run-install.ts';
import { backendProgramPresent, interpreterPresent } from '../program.ts';
import { RunFailure } from '../run-failure.ts';
import type { createSelfCheck } from '../self-check/index.ts';
import { purgePycache, resweepAndReportPycache } from './bytecode.ts';
import { stageOf, type Tell } from './notices.ts';
import { changedSince, listInstalledFiles, programIdentity } from './program-files.ts';
import { requireBackendStartup } from './proof.ts';
import { type EngineRuntimes, retireProgramLockers, stopTrackedBackendRuntimes } from './runtimes.ts';
import { dropInstallerNote, installationMark, readNotedRef, stampBackendRef } from './stamp.ts';
import { guardStateDbBeforeKill } from './store-guard.ts';
import { warnVenvBlockers } from './venv-blockers.ts';
import {
  discardReplacedEngines,
  putBackMissingEngine,
  putBackPreviousEngine,
  replacementUnproved,
} from './way-back.ts';

const ASK_AGAIN_MS = 5000;
/** No engine fits into less. */
const LEAST_ROOM = 16 << 20;

export interface ReplacementParts extends InstallRunParts {
  /** The engine's version that this build installs. */
  ref(): string;
  runtimes: EngineRuntimes;
  selfCheck: Pick<ReturnType<typeof createSelfCheck>, 'clearVerifyCache' | 'waitForBackendProbeClose'>;
  clearVersionCache(): void;
}

interface ReplacementRun {
  onProgress: Tell;
  parentWindow?: AppWindow | undefined;
  /** Ends when the data root changes hands, or the application ends. */
  current: RootLease;
  /** Aborted when the application ends. */
  signal: AbortSignal;
  /** Asked before the first process is stopped: who works on the engine then keeps it. */
  isNeeded(): Promise<boolean>;
}

export interface Replaced {
  /** The folder that now holds what the user had put into the old engine's. */
  keptAt?: string | undefined;
}

/** Installs or repairs the engine. */
export function installBackend(parts: ReplacementParts, run: ReplacementRun): Promise<Replaced> {
  return replaceBackend(parts, run, '安装/修复', async () => {
    reserveFirstInstallConfig();
    await runInstaller(parts, run, false);
    await resweepAndReportPycache(await purgePycache(enginePaths.OSTREL_REPO), run.onProgress);
    await proveAndStamp(parts, run, parts.ref());
  });
}

/** Brings the installed engine to this build's version. */
export function updateBackend(parts: ReplacementParts, run: ReplacementRun): Promise<Replaced> {
  return replaceBackend(parts, run, '更新', async () => {
    await warnVenvBlockers(run.onProgress);
    if (!interpreterPresent()) throw new RunFailure('not-installed');
    await runInstaller(parts, run, true);
    const purged = await purgePycache(enginePaths.OSTREL_REPO);
    await freeInstallation(parts, run, 'post-install');
    await resweepAndReportPycache(purged, run.onProgress);
    await proveAndStamp(parts, run, parts.ref());
  });
}

/** For an engine that is in place without a stamp: installed from a terminal, or by a run that was killed. */
export function adoptBackend(parts: ReplacementParts, run: ReplacementRun): Promise<Replaced> {
  return replaceBackend(parts, run, '更新', () => proveAndStamp(parts, run, readNotedRef() ?? 'unknown'));
}

/** What every replacement does around its own steps. The flag is tested and set before the first wait. */
async function replaceBackend(
  parts: ReplacementParts,
  run: ReplacementRun,
  label: Parameters<typeof guardStateDbBeforeKill>[0],
  steps: () => Promise<void>,
): Promise<Replaced> {
  const { selfCheck, runtimes } = parts;
  const { current, signal } = run;
  if (isBackendUpdateInFlight()) throw new RunFailure('backend-update-in-progress');
  markBackendUpdateInFlight(true);
  try {
    run.onProgress(stageOf('preparing'));
    await cancelLocalSpeechPreparation();
    selfCheck.clearVerifyCache(current);
    if (!(await selfCheck.waitForBackendProbeClose())) recordDiagnosticChildNotRetired();
    if (!current()) throw new RunFailure('backend-startup-owner-changed');
    const copied = guardStateDbBeforeKill(label).then(() => true);
    // A process that hangs is told from one at work only by being asked again and again.
    while (!(await Promise.race([copied, wait(ASK_AGAIN_MS, false, { ref: false })]))) await run.isNeeded();
    await requireRoom();
    if (await run.isNeeded()) throw new RunFailure('engine-needed');
    setBackendSelfCheck(current, { startup: 'unknown' });
    await freeInstallation(parts, run, 'pre-install');
    await withWayBack(runtimes, steps);
    // After every kind of run: an installation that was killed may be finished by another.
    completeFirstInstallConfig();
    return { keptAt: await discardReplacedEngines() };
  } catch (error) {
    throw signal.aborted ? new RunFailure('cancelled') : error;
  } finally {
    parts.clearVersionCache();
    markBackendUpdateInFlight(false);
    // Also for an old engine that came back: its preparation was cancelled above.
    if (!signal.aborted) prepareLocalSpeech();
  }
}

/** On a full disk a gateway could be stopped, but not started again. */
async function requireRoom(): Promise<void> {
  for (const folder of [enginePaths.INSTALL_HOME, enginePaths.OSTREL_HOME]) {
    const disk = await statfs(folder).catch(() => undefined); // not there yet: the installer finds out
    if (disk && disk.blocks > 0 && disk.bavail * disk.bsize < LEAST_ROOM) throw new RunFailure('disk-full');
  }
}

async function withWayBack(runtimes: EngineRuntimes, steps: () => Promise<void>): Promise<void> {
  const before = installationMark();
  try {
    await steps();
  } catch (error) {
    if (installationMark() !== before || replacementUnproved()) {
      await runtimes.stopDashboards().catch(() => {}); // the old engine comes back in any case
      await putBackPreviousEngine();
    }
    await putBackMissingEngine();
    await discardReplacedEngines();
    throw error;
  }
}

async function freeInstallation(parts: ReplacementParts, run: ReplacementRun, phase: 'pre-install' | 'post-install') {
  await stopTrackedBackendRuntimes(parts.runtimes, phase, run.onProgress);
  await retireProgramLockers(phase, run.onProgress);
}

async function runInstaller(parts: ReplacementParts, run: ReplacementRun, updateOnly: boolean): Promise<void> {
  const { current: lease, ...rest } = run;
  const [before, noted, begun] = [programIdentity(), installationMark(), Date.now()];
  await runInstall(parts, { ...rest, updateOnly, lease });
  if (!backendProgramPresent()) return; // the proof will say so
  if (noted && installationMark() === noted) {
    // Else the old engine would pass the proof, and be stamped as the new one.
    if (!(await changedSince(enginePaths.OSTREL_REPO, begun))) throw new RunFailure('not-replaced');
    dropInstallerNote(); // another installer's, of the engine before
  }
  // Without the list the whole engine would be kept for the user when its time is over.
  if (programIdentity() !== before) await listInstalledFiles(enginePaths.OSTREL_REPO).catch(() => {});
}

async function proveAndStamp(parts: ReplacementParts, { current, onProgress }: ReplacementRun, ref: string) {
  await requireBackendStartup(parts.runtimes.startAfterReplacement, current, onProgress);
  await stampBackendRef(ref, onProgress);
}
