import type { SendEvent } from '../../bridge/index.ts';
import type { AppWindow, Dialogs } from '../../platform/types.ts';
import { selfCheckRecord, setBackendSelfCheck, updateFlag } from '../engine-state/index.ts';
import { profileOrActive } from '../profile-paths/index.ts';
import { captureRootLease, onRootEpochInvalidated } from '../roots/index.ts';
import { createAdministratorAccess } from './administrator/index.ts';
import { createEngineKeeper, type KeeperParts } from './engine-keeper.ts';
import { createVersionCache } from './engine-version.ts';
import { createHandlers } from './handlers.ts';
import { backendProgramPresent } from './program.ts';
import { readEngineRelease } from './release.ts';
import type { EngineRuntimes } from './replacement/runtimes.ts';
import { seedEngineHome } from './seeding/index.ts';
import { createSelfCheck } from './self-check/index.ts';

interface InstallDeps {
  /** Folder of the files that ship beside the application. */
  resources: string;
  /** The per-user data folder. */
  userData: string;
  /** True while nobody may act on the data root. */
  rootUnavailable(): boolean;
  getMainWindow(): AppWindow | null | undefined;
  send: SendEvent;
  askPassword: Dialogs['password'];
  runtimes: EngineRuntimes;
  /** A gateway that outlived the last run takes up, once it is idle, what its files say now. */
  renewGateway(profile: string): unknown;
  settleManagedModel?: KeeperParts['settleManagedModel'];
  isEngineNeeded: KeeperParts['isEngineNeeded'];
  whenEngineIsFree: KeeperParts['whenEngineIsFree'];
}

/** The engine's installation, put together. Made once, after the data root was chosen. */
export function createInstallation(deps: InstallDeps) {
  const { resources } = deps;
  const release = () => readEngineRelease(resources, process.platform === 'win32' ? 'windows' : 'unix');
  const versions = createVersionCache();
  const selfCheck = createSelfCheck({ resourceFolders: [resources], setBackendSelfCheck, updateFlag });
  const keeper = createEngineKeeper({
    ...deps,
    ref: () => release().ref,
    selfCheck,
    setBackendSelfCheck,
    clearVersionCache: versions.clearVersionCache,
    administrator: createAdministratorAccess(deps.askPassword),
    observeInstallerDiagnostics(lease) {
      selfCheck.verifyInstall(false, true, lease).catch(() => setBackendSelfCheck(lease, { state: 'incomplete' }));
    },
  });
  onRootEpochInvalidated(() => {
    selfCheck.invalidateVerificationEvidence();
    selfCheckRecord.forgetSelfCheck();
  });

  return {
    handlers: createHandlers({ ...deps, release, keeper, selfCheck, versions }),
    /** Has the engine checked in the background, and answers whether its program is there. */
    checkEngine(): boolean {
      selfCheck.verifyInstall(false, false, captureRootLease(deps.rootUnavailable)).catch(() => {}); // Its record tells.
      return backendProgramPresent();
    },
    settleReplacement: keeper.settleReplacement,
    async seedAtStart(quitting: () => boolean): Promise<void> {
      if ((await seedEngineHome(resources, quitting)) && !quitting()) deps.renewGateway(profileOrActive());
    },
    runBackendLockstep: () => keeper.lockstep.runBackendLockstep(),
    abandonReplacement: keeper.abandonReplacement,
  };
}

export type Installation = ReturnType<typeof createInstallation>;
