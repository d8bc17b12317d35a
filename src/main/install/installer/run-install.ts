import { spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { delimiter } from 'node:path';
import type { InstallProgress } from '../../../bridge/channels/install.ts';
import type { AppWindow } from '../../../platform/types.ts';
import type { RunFailureCode } from '../../../shared/engine/update.ts';
import { environmentFinisher, getEnhancedPath } from '../../engine-files/index.ts';
import { redactInstallerText } from '../../engine-state/index.ts';
import { endProcessTrees, HIDDEN_SUBPROCESS_OPTIONS } from '../../processes/index.ts';
import { enginePaths, profileOrActive } from '../../profile-paths/index.ts';
import { getArtifactCapabilities, type RootLease } from '../../roots/index.ts';
import type { AdministratorAccess } from '../administrator/index.ts';
import { type PreparedAccess, prepareAdministrator } from '../administrator/prepare.ts';
import { captureInstallEventRecorder, type InstallEventRecorder } from '../attempt-log/index.ts';
import { type EngineRelease, readEngineRelease } from '../release.ts';
import { RunFailure } from '../run-failure.ts';
import { createInstallProgress } from './progress.ts';
import { createSafeOutput, type SafeOutputOptions } from './safe-output.ts';
import { getShellProfile, NO_CURL_CODE, NO_SCRIPT_CODE, shellInstallCommand } from './shell-command.ts';
import { type InstallSource, requireWholeInstaller, resolveInstallSource } from './source.ts';
import { windowsInstallCommand } from './windows-command.ts';

export interface InstallRunParts {
  /** Holds what ships beside the application. */
  resources: string;
  administrator: AdministratorAccess;
  setBackendSelfCheck: SafeOutputOptions['setBackendSelfCheck'];
  /** Starts a verification of what the installer left, and doesn't wait for it. */
  observeInstallerDiagnostics(lease: RootLease): void;
}

interface InstallRun {
  onProgress: (progress: InstallProgress) => void;
  /** Whoever has to give an administrator's password gives it over this window. */
  parentWindow?: AppWindow | undefined;
  updateOnly?: boolean;
  lease: RootLease;
  /** Ends the installer with all that it started. */
  signal?: AbortSignal;
}

const isWindows = process.platform === 'win32';

/** Runs the engine's installer once. Resolves when it succeeded; rejects with a `RunFailure`. */
export async function runInstall(parts: InstallRunParts, run: InstallRun): Promise<void> {
  const { updateOnly = false, lease, signal } = run;
  const platform = isWindows ? 'windows' : 'unix';
  const source = resolveInstallSource(getArtifactCapabilities(), parts.resources, platform);
  const release = readEngineRelease(parts.resources, platform);
  await requireWholeInstaller(source, release);
  const command = installCommand(source, release, updateOnly);
  const record = captureInstallEventRecorder();
  const progress = createInstallProgress(
    run.onProgress,
    (step) => record('stage', { step }),
    source.kind === 'online' ? 'downloading' : undefined,
  );
  const output = createSafeOutput({ emit: progress.take, lease, setBackendSelfCheck: parts.setBackendSelfCheck });

  let access: PreparedAccess | undefined;
  try {
    output.tell('Running official Quorvel install script...\n');
    if (source.kind === 'online' && !updateOnly && !isWindows)
      access = await prepareAdministrator(parts.administrator, run.parentWindow, output.tell);
    if (signal?.aborted) throw new RunFailure('cancelled');
    const code = await runInstaller(command, access, output, record, signal);
    if (signal?.aborted) throw new RunFailure('cancelled');
    const early = source.kind === 'online' && EARLY_FAILURES.get(code);
    if (early) throw new RunFailure(output.failureCause() ?? early);
    parts.observeInstallerDiagnostics(lease);
    if (code !== 0) throw new RunFailure(output.failureCause() ?? 'installer-failed');
  } finally {
    output.finish();
    progress.flush();
    await access?.end();
  }
}

/** The installer wasn't even had, so there is nothing new to verify. */
const EARLY_FAILURES = new Map<number | null, RunFailureCode>([
  [NO_CURL_CODE, 'no-curl'],
  [NO_SCRIPT_CODE, 'no-script'],
]);

interface Command {
  file: string;
  args: string[];
}

function installCommand(source: InstallSource, release: EngineRelease, updateOnly: boolean): Command {
  if (isWindows) return windowsInstallCommand({ source, release, updateOnly });
  const { INSTALL_HOME: home, OSTREL_REPO: program } = enginePaths;
  const shellProfile = getShellProfile(homedir());
  return {
    file: 'bash',
    args: ['-c', shellInstallCommand({ source, release, home, program, updateOnly, shellProfile })],
  };
}

/** Gives the exit code; null when a signal ended the installer. */
async function runInstaller(
  { file, args }: Command,
  access: PreparedAccess | undefined,
  output: ReturnType<typeof createSafeOutput>,
  record: InstallEventRecorder,
  abort: AbortSignal | undefined,
): Promise<number | null> {
  const finish = await environmentFinisher(profileOrActive());
  const env = finish({
    ...process.env,
    OSTREL_HOME: enginePaths.INSTALL_HOME,
    OSTREL_INSTALL_DIR: enginePaths.OSTREL_REPO,
    PATH: [access?.folder, getEnhancedPath()].filter(Boolean).join(delimiter),
    HOME: homedir(),
    TERM: 'dumb',
    ...access?.env,
  });
  if (abort?.aborted) throw new RunFailure('cancelled');
  const ended = new Promise<{ code: number | null; signal: string | null }>((resolve, reject) => {
    const child = spawn(file, args, {
      ...HIDDEN_SUBPROCESS_OPTIONS,
      cwd: homedir(),
      env,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    const end = () => void endProcessTrees(() => (child.pid ? [child.pid] : []));
    abort?.addEventListener('abort', end);
    child.once('exit', () => abort?.removeEventListener('abort', end));
    child.on('error', reject);
    child.once('spawn', () => record('spawn'));
    // There are no pipes when this process can't open any more files.
    child.stdout?.on('data', (chunk: Buffer) => output.push(chunk, 'stdout'));
    child.stderr?.on('data', (chunk: Buffer) => output.push(chunk, 'stderr'));
    child.on('close', (code, signal) => resolve({ code, signal }));
  });
  try {
    const { code, signal } = await ended;
    output.flush();
    record('exit', { code, signal });
    return code;
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    output.flush();
    record('spawn-error', { spawnCode: code });
    throw new RunFailure('spawn-failed', { reason: redactInstallerText(message) });
  }
}
