/*
 * Builds the tables of functions that answer a page's install channels, grouped into `local`,
 * `http` and `everywhere`. Installs and updates are handed to the keeper, version questions to the
 * cache, and verification to the self-check. Two channels, 'backend-self-check' and
 * 'get-engine-ref', appear in both `everywhere` and `local`: the former answers null, the latter
 * looks at the engine on this machine, so whoever merges the tables must let `local` win.
 */
import { existsSync } from 'node:fs';
import type { InstallTarget, installChannels } from '../../bridge/channels/install.ts';
import type { Handlers } from '../../bridge/index.ts';
import { getBackendSelfCheck, isBackendUpdateInFlight } from '../engine-state/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { captureRootLease, getArtifactCapabilities } from '../roots/index.ts';
import { setOstrelHomeOverride, validateOstrelHome } from './engine-home-choice.ts';
import type { EngineKeeper } from './engine-keeper.ts';
import type { createVersionCache } from './engine-version.ts';
import { manualInstallCommand } from './installer/manual-command.ts';
import { backendProgramPresent } from './program.ts';
import type { EngineRelease } from './release.ts';
import { readInstalledBackendRef } from './replacement/stamp.ts';
import type { createSelfCheck } from './self-check/index.ts';
import { checkInstallStatus } from './status.ts';

interface HandlerParts {
  /** The per-user data folder. */
  userData: string;
  rootUnavailable(): boolean;
  release(): EngineRelease;
  keeper: EngineKeeper;
  selfCheck: ReturnType<typeof createSelfCheck>;
  versions: ReturnType<typeof createVersionCache>;
}

type Table = Handlers<typeof installChannels>;

/** Answers the page's questions about the installed engine, and its wishes to install and update it. */
export function createHandlers({ rootUnavailable, keeper, selfCheck, versions, ...parts }: HandlerParts) {
  // Called per question rather than once here, so that a check gets a lease captured when it was
  // asked for.
  const lease = () => captureRootLease(rootUnavailable);

  /** About the engine that lies on this machine. */
  const installed = {
    'run-quorvel-update': { fromPage: (caller) => keeper.runForUser(caller, 'update') },
  } satisfies Table;

  const local = {
    ...installed,
    'backend-self-check': () => (rootUnavailable() ? null : getBackendSelfCheck()),
    'get-engine-ref': () => readInstalledBackendRef(),
    'get-quorvel-version': () => versions.getOstrelVersion(),
    'refresh-quorvel-version': () => {
      // Without the clear first, a remembered version would be returned and nothing read.
      versions.clearVersionCache();
      return versions.getOstrelVersion();
    },
  } satisfies Table;

  const everywhere = {
    'check-install': () => ({
      ...checkInstallStatus({ selfCheck, getBackendSelfCheck }),
      ...getArtifactCapabilities(),
    }),
    'verify-install': (force?: boolean) => selfCheck.verifyInstall(force === true, false, lease()),
    'backend-self-check': () => null,
    'start-install': { fromPage: (caller) => keeper.runForUser(caller, 'install') },
    'inspect-install-target': inspectInstallTarget,
    'get-manual-install-command': () => manualInstallCommand(parts.release(), process.platform),
    'validate-quorvel-home': validateOstrelHome,
    'adopt-quorvel-home': (folder) =>
      validateOstrelHome(folder) && setOstrelHomeOverride(folder, parts.userData, isBackendUpdateInFlight()),
    'get-engine-ref': () => null,
    'get-backend-update-status': keeper.lockstep.getBackendUpdateStatus,
    'retry-backend-update': () => ({ success: keeper.lockstep.retryBackendLockstep() }),
  } satisfies Table;

  // `http` gets the update alone, without the version and self-check answers of `local`.
  return { local, http: installed, everywhere };
}

function inspectInstallTarget(): InstallTarget {
  const repoPath = enginePaths.OSTREL_REPO;
  // The program decides before the folder does. A folder that exists without the program is
  // 'replace', and no folder at all is 'fresh'.
  if (backendProgramPresent()) return { repoPath, state: 'update' };
  return { repoPath, state: existsSync(repoPath) ? 'replace' : 'fresh' };
}
