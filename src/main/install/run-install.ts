import { spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { delimiter } from 'node:path';
import type { InstallProgress } from '../../bridge/channels/install.ts';
import type { AppWindow } from '../../platform/types.ts';
import { enginePaths, getEnhancedPath, HIDDEN_SUBPROCESS_OPTIONS } from '../engine-files/index.ts';
import { getArtifactCapabilities, type RootLease } from '../roots/index.ts';
import type { AdministratorAccess, PasswordBridge } from './administrator/index.ts';
import { captureInstallEventRecorder } from './attempt-log/index.ts';
import { installExitFailure, NO_CURL, NO_SCRIPT, PASSWORD_CANCELLED, SPAWN_FAILED } from './failure-texts.ts';
import { createInstallProgress } from './progress.ts';
import { redactInstallerText } from './redaction.ts';
import { readEngineRelease } from './release.ts';
import { createSafeOutput, type SafeOutputOptions } from './safe-output.ts';
import { getShellProfile, NO_CURL_CODE, NO_SCRIPT_CODE, shellInstallCommand } from './shell-command.ts';
import { resolveInstallSource } from './source.ts';
import { windowsInstallCommand, windowsInstallFailure } from './windows-command.ts';

export interface InstallRunParts {
  /** Holds what ships beside the application. */
  resources: string;
  administrator: AdministratorAccess;
  setBackendSelfCheck: SafeOutputOptions['setBackendSelfCheck'];
  /** Starts a verification of what the installer left, and doesn't wait for it. */
  observeInstallerDiagnostics(lease: RootLease): void;
}

export interface InstallRun {
  onProgress: (progress: InstallProgress) => void;
  /** Whoever has to give an administrator's password gives it over this window. */
  parentWindow?: AppWindow | undefined;
  updateOnly?: boolean;
  lease: RootLease;
}

const isWindows = process.platform === 'win32';

/** Runs the engine's installer once. Resolves when it succeeded; rejects with a text for the user. */
export async function runInstall(parts: InstallRunParts, run: InstallRun): Promise<void> {
  const { resources, administrator } = parts;
  const { updateOnly = false, lease, parentWindow } = run;
  const platform = isWindows ? 'windows' : 'unix';
  const source = resolveInstallSource(getArtifactCapabilities(), resources, platform);
  const release = readEngineRelease(resources, platform);
  const record = captureInstallEventRecorder();
  const emit = createInstallProgress(run.onProgress, (step) => record('stage', { step }));
  const output = createSafeOutput({ emit, lease, setBackendSelfCheck: parts.setBackendSelfCheck });
  const show = output.tell;

  let stopKeeping = () => {};
  let bridge: PasswordBridge | undefined;
  try {
    show('Running official Quorvel install script...\n');
    if (source.kind === 'online' && !updateOnly && !isWindows) {
      show('→ Checking administrator access...\n');
      const access = await administrator.precacheSudoCredentials(parentWindow);
      stopKeeping = access.stop;
      if (access.cancelled) throw new Error(PASSWORD_CANCELLED);
      show(
        access.ok
          ? '✓ Administrator access granted\n'
          : '⚠ Administrator password was not accepted. Continuing without — install may stall at the browser dependency step.\n',
      );
      bridge = await administrator.setupAskpass(parentWindow).catch((error) => {
        show(`\n[askpass] Could not set up GUI password bridge: ${redactInstallerText(error.message)}\n`);
        return undefined;
      });
    }

    const { INSTALL_HOME: home, OSTREL_REPO: program } = enginePaths;
    const command = isWindows
      ? windowsInstallCommand({ source, release, updateOnly })
      : {
          file: 'bash',
          args: [
            '-c',
            shellInstallCommand({
              source,
              release,
              home,
              program,
              updateOnly,
              shellProfile: getShellProfile(homedir()),
            }),
          ],
        };
    const child = spawn(command.file, command.args, {
      ...HIDDEN_SUBPROCESS_OPTIONS,
      cwd: homedir(),
      env: {
        ...process.env,
        OSTREL_HOME: home,
        OSTREL_INSTALL_DIR: program,
        PATH: [bridge?.folder, getEnhancedPath()].filter(Boolean).join(delimiter),
        HOME: homedir(),
        TERM: 'dumb',
        ...bridge?.env,
      },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    child.once('spawn', () => record('spawn'));
    child.stdout.on('data', (chunk: Buffer) => output.push(chunk, 'stdout'));
    child.stderr.on('data', (chunk: Buffer) => output.push(chunk, 'stderr'));
    const { code, signal } = await new Promise<{ code: number | null; signal: string | null }>((resolve, reject) => {
      child.on('error', (error: NodeJS.ErrnoException) => {
        output.flush();
        record('spawn-error', { spawnCode: error.code });
        reject(new Error(SPAWN_FAILED + error.message));
      });
      child.on('close', (code, signal) => resolve({ code, signal }));
    });
    output.flush();
    record('exit', { code, signal });
    if (source.kind === 'online' && !isWindows) {
      if (code === NO_CURL_CODE) throw new Error(NO_CURL);
      if (code === NO_SCRIPT_CODE) throw new Error(NO_SCRIPT);
    }
    parts.observeInstallerDiagnostics(lease);
    if (code === 0) return;
    const failure = isWindows ? windowsInstallFailure(code) : installExitFailure(source.kind, code);
    throw new Error(output.windowsFailureMessage(failure));
  } finally {
    output.finish();
    await bridge?.cleanup();
    stopKeeping();
  }
}
