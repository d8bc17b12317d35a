import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { InstallProgress, installChannels, RunOutcome } from '../../bridge/channels/install.ts';
import type { Handlers } from '../../bridge/index.ts';
import type { AppWindow, Caller, Dialogs } from '../../platform/types.ts';
import { enginePaths } from '../engine-files/index.ts';
import type { createSelfCheckRecord, createUpdateFlag } from '../engine-state/index.ts';
import { captureRootLease, getArtifactCapabilities, onRootEpochInvalidated } from '../roots/index.ts';
import { createAdministratorAccess } from './administrator/index.ts';
import { withBackendInstallLog } from './attempt-log/index.ts';
import { setOstrelHomeOverride, validateOstrelHome } from './engine-home-choice.ts';
import { createVersionCache, runOstrelDoctor } from './engine-reports.ts';
import { OWN_LOG, readLogs } from './logs.ts';
import { manualInstallCommand } from './manual-command.ts';
import { discoverMemoryProviders } from './memory-providers.ts';
import { readEngineRelease } from './release.ts';
import { type EngineServers, installBackend, type ReplacementParts } from './replacement.ts';
import { createSelfCheck } from './self-check/index.ts';
import { checkInstallStatus } from './status.ts';

export interface InstallDeps {
  /** Folder of the files that ship beside the application. */
  resources: string;
  /** The per-user data folder. */
  userData: string;
  /** True while nobody may act on the data root. */
  rootUnavailable(): boolean;
  getMainWindow(): AppWindow | null | undefined;
  askPassword: Dialogs['password'];
  servers: EngineServers;
}

export interface InstallState {
  updateFlag: ReturnType<typeof createUpdateFlag>;
  record: ReturnType<typeof createSelfCheckRecord>;
}

const OPENCLAW_DIR_NAMES = ['.openclaw', '.clawdbot', '.moldbot'];
const LOG_INCOMPLETE: InstallProgress = {
  step: 0,
  totalSteps: 1,
  title: 'Installation log incomplete',
  detail: 'backend-install-log-incomplete',
  log: '[backend-install-log] logging-incomplete\n',
};

/** Answers the page's questions about the installed engine, and installs it. */
export function createHandlers(deps: InstallDeps, { updateFlag, record }: InstallState) {
  const { resources, rootUnavailable } = deps;
  const { setBackendSelfCheck, getBackendSelfCheck, forgetSelfCheck } = record;
  const { getOstrelVersion, clearVersionCache } = createVersionCache();
  const selfCheck = createSelfCheck({ resourceFolders: [resources], setBackendSelfCheck, updateFlag });
  const release = () => readEngineRelease(resources, process.platform === 'win32' ? 'windows' : 'unix');
  const ref = () => release().ref;
  const parts: ReplacementParts = {
    resources,
    ref,
    selfCheck,
    updateFlag,
    setBackendSelfCheck,
    clearVersionCache,
    servers: deps.servers,
    administrator: createAdministratorAccess(deps.askPassword),
    observeInstallerDiagnostics(lease) {
      selfCheck.verifyInstall(false, true, lease).catch(() => setBackendSelfCheck(lease, { state: 'incomplete' }));
    },
  };
  onRootEpochInvalidated(() => {
    selfCheck.invalidateVerificationEvidence();
    forgetSelfCheck();
  });

  async function startInstall(caller: Caller): Promise<RunOutcome> {
    const current = captureRootLease(rootUnavailable);
    const parentWindow = deps.getMainWindow() ?? undefined;
    const onProgress = (progress: InstallProgress) => {
      if (current() && !caller.gone) caller.send('install-progress', progress);
    };
    const log = {
      logRoot: join(enginePaths.OSTREL_HOME, 'logs'),
      operation: 'install' as const,
      target: ref(),
      onIncomplete: () => onProgress(LOG_INCOMPLETE),
    };
    try {
      await withBackendInstallLog(log, () => installBackend(parts, { onProgress, parentWindow, current }));
      return { success: true };
    } catch (error) {
      return { success: false, error: error instanceof Error ? error.message : String(error) };
    }
  }

  /** About the engine that lies on this machine. */
  const installed = {
    'run-quorvel-doctor': () => runOstrelDoctor(),
    'discover-memory-providers': (profile) => discoverMemoryProviders(profile),
    'read-logs': (file, lines) => readLogs(file, lines),
  } satisfies Handlers<typeof installChannels>;

  const local = {
    ...installed,
    'backend-self-check': () => (rootUnavailable() ? null : getBackendSelfCheck()),
    'get-quorvel-version': () => getOstrelVersion(),
    'refresh-quorvel-version': () => {
      clearVersionCache();
      return getOstrelVersion();
    },
  } satisfies Handlers<typeof installChannels>;

  const everywhere = {
    'check-install': () => ({
      ...checkInstallStatus({ selfCheck, getBackendSelfCheck }),
      ...getArtifactCapabilities(),
    }),
    'verify-install': (force?: boolean) =>
      selfCheck.verifyInstall(force === true, false, captureRootLease(rootUnavailable)),
    'backend-self-check': () => null,
    'start-install': { fromPage: startInstall },
    'inspect-install-target': () => ({ repoPath: enginePaths.OSTREL_REPO }),
    'get-manual-install-command': () => manualInstallCommand(release(), process.platform),
    'validate-quorvel-home': validateOstrelHome,
    'adopt-quorvel-home': (folder) =>
      validateOstrelHome(folder) && setOstrelHomeOverride(folder, deps.userData, updateFlag.isBackendUpdateInFlight()),
    'get-backend-update-status': () => null,
    'check-openclaw': () => OPENCLAW_DIR_NAMES.some((name) => existsSync(join(homedir(), name))),
    'read-logs': (file, lines) => {
      if (file !== OWN_LOG) throw new Error('not-available');
      return readLogs(file, lines);
    },
  } satisfies Handlers<typeof installChannels>;

  return { local, http: installed, everywhere };
}
