import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { InstallProgress } from '../../bridge/channels/install.ts';
import type { AppWindow } from '../../platform/types.ts';
import type { DashboardStatus } from '../../shared/dashboard/status.ts';
import type { BackendUpdateDiagnostic } from '../../shared/engine/diagnostics.ts';
import { enginePaths } from '../engine-files/index.ts';
import type { createUpdateFlag } from '../engine-state/index.ts';
import { redactInstallerText } from '../engine-state/index.ts';
import { type RootLease, replaceFile } from '../roots/index.ts';
import { recordBackendStartup, recordDiagnosticChildNotRetired, recordInstallDiagnostic } from './attempt-log/index.ts';
import { IN_PROGRESS, OWNER_CHANGED, STARTUP_FAILED } from './failure-texts.ts';
import { backendProgramPresent } from './program.ts';
import { type InstallRunParts, runInstall } from './run-install.ts';
import type { createSelfCheck } from './self-check/index.ts';

/** What a replacement needs of the engine's chat server. */
export interface EngineServers {
  /** Ends every server that this application started, with its workers. */
  stopAll(): Promise<{ clean: boolean }>;
  /** Starts the active profile's server although the engine is being replaced; one that ran before proves nothing. */
  startAfterReplacement(current: RootLease): Promise<DashboardStatus>;
}

export interface ReplacementParts extends InstallRunParts {
  /** The engine's version that this build installs. */
  ref(): string;
  servers: EngineServers;
  selfCheck: ReturnType<typeof createSelfCheck>;
  updateFlag: ReturnType<typeof createUpdateFlag>;
  clearVersionCache(): void;
}

type Tell = (progress: InstallProgress) => void;

export interface ReplacementRun {
  onProgress: Tell;
  parentWindow?: AppWindow | undefined;
  /** Ends when the data root changes hands. */
  current: RootLease;
}

const PREPARING = '正在准备后端更新';
const NOT_READY = '未确认本次引擎进程已就绪';
const PROGRAM_MISSING = '引擎程序文件不完整';

/** Installs or repairs the engine, proves that the new one starts, and only then marks it as this build's own. */
export async function installBackend(parts: ReplacementParts, run: ReplacementRun): Promise<void> {
  await replaceBackend(parts, run, (lease) =>
    runInstall(parts, { onProgress: run.onProgress, parentWindow: run.parentWindow, lease }),
  );
}

/** Every replacement goes this way; they differ in what puts the new engine in place. */
async function replaceBackend(
  parts: ReplacementParts,
  { onProgress, current }: ReplacementRun,
  replace: (lease: RootLease) => Promise<void>,
): Promise<void> {
  const { updateFlag, selfCheck, setBackendSelfCheck, servers } = parts;
  if (updateFlag.isBackendUpdateInFlight()) throw new Error(IN_PROGRESS);
  updateFlag.markBackendUpdateInFlight(true);
  try {
    selfCheck.clearVerifyCache(current);
    setBackendSelfCheck(current, { startup: 'unknown' });
    if (!(await selfCheck.waitForBackendProbeClose())) recordDiagnosticChildNotRetired();
    if (!current()) throw new Error(OWNER_CHANGED);
    const { clean } = await servers.stopAll().catch(() => ({ clean: false }));
    if (!clean) tellServersLeft(onProgress);
    await replace(current);
    await requireBackendStartup(parts, current);
    await stampBackendRef(parts.ref(), onProgress);
  } finally {
    parts.clearVersionCache();
    updateFlag.markBackendUpdateInFlight(false);
  }
}

/** The installer works beside the old engine, so a server that can't be ended doesn't stop the run. */
function tellServersLeft(onProgress: Tell): void {
  const diagnostic: BackendUpdateDiagnostic = {
    phase: 'pre-install',
    component: 'dashboard-retirement',
    cause: 'retirement-unverified',
  };
  recordInstallDiagnostic(diagnostic);
  onProgress(notice(PREPARING, '常规停止未完成，继续清理安装目录内的程序。', diagnostic));
}

async function requireBackendStartup(parts: ReplacementParts, current: RootLease): Promise<void> {
  if (!current()) throw new Error(OWNER_CHANGED);
  const present = backendProgramPresent();
  const reason = present ? await startupProblem(parts.servers, current) : PROGRAM_MISSING;
  if (!current()) throw new Error(OWNER_CHANGED);
  if (reason === undefined) return recordBackendStartup(true);

  const shown = redactInstallerText(reason);
  parts.setBackendSelfCheck(current, { startup: 'failed' });
  recordBackendStartup(false, shown);
  throw runFailure(`${STARTUP_FAILED}${shown}。请查看诊断和日志。`, {
    phase: 'post-install',
    component: 'engine-startup',
    cause: present ? 'start-failed' : 'program-missing',
  });
}

async function startupProblem(servers: EngineServers, current: RootLease): Promise<string | undefined> {
  try {
    const { running, connection, error } = await servers.startAfterReplacement(current);
    const proved = running && connection?.pid !== undefined && !connection.alreadyRunning;
    return proved ? undefined : error || NOT_READY;
  } catch (error) {
    return (error instanceof Error && error.message) || NOT_READY;
  }
}

/** An engine without the right stamp counts as outdated everywhere, so this is the last thing that a run does. */
async function stampBackendRef(ref: string, onProgress: Tell): Promise<void> {
  const stamp = join(enginePaths.OSTREL_REPO, '.quorvel-ref');
  const content = `${ref}\n`;
  let cause: BackendUpdateDiagnostic['cause'] = 'write-failed';
  try {
    replaceFile(stamp, content);
    cause = 'readback-mismatch';
    if ((await readFile(stamp, 'utf8')) === content) return;
  } catch {
    // The cause tells which of the two it was.
  }
  const diagnostic: BackendUpdateDiagnostic = { phase: 'post-install', component: 'version-stamp', cause };
  recordInstallDiagnostic(diagnostic);
  onProgress(notice('backend-ref-commit-failed', cause, diagnostic));
  throw runFailure('backend-ref-commit-failed', diagnostic);
}

const notice = (title: string, detail: string, diagnostic: BackendUpdateDiagnostic): InstallProgress => ({
  step: 0,
  totalSteps: 1,
  title,
  detail,
  log: `backend-update-cause:${JSON.stringify(diagnostic)}`,
});

const runFailure = (message: string, diagnostic: BackendUpdateDiagnostic) =>
  Object.assign(new Error(message), { diagnostic });
