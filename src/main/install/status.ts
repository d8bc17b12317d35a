import { existsSync } from 'node:fs';
import type { InstallStatus, RecoveryEvidence } from '../../bridge/channels/install.ts';
import type { BackendSelfCheck } from '../../shared/engine/diagnostics.ts';
import { authFilePath, getConnectionConfig } from '../engine-files/index.ts';
import { enginePaths, getActiveProfileNameSync, profilePaths } from '../profile-paths/index.ts';
import { hasApiKey } from './has-credential.ts';
import { backendProgramPresent, programIncomplete } from './program.ts';

interface StatusParts {
  selfCheck: { recentlyVerified(): boolean; recoveryEvidence(): RecoveryEvidence | undefined };
  getBackendSelfCheck(): BackendSelfCheck;
}

/** What the interface chooses its first screen from. */
export function checkInstallStatus(parts: StatusParts): InstallStatus {
  const activeProfile = getActiveProfileNameSync();
  const { mode, remoteUrl } = getConnectionConfig();
  if (mode === 'remote' && remoteUrl)
    return { installed: true, configured: true, hasApiKey: true, verified: true, activeProfile };

  const installed = backendProgramPresent();
  const evidence = parts.selfCheck.recoveryEvidence();
  const proved = evidence?.profileId === activeProfile && evidence.backendRoot === enginePaths.OSTREL_REPO;
  return {
    installed,
    programIncomplete: programIncomplete(),
    configured: existsSync(profilePaths(activeProfile).envFile) || existsSync(authFilePath(activeProfile)),
    hasApiKey: hasApiKey(activeProfile),
    verified: installed && backendUsable(parts),
    activeProfile,
    ...(proved && { recoveryEvidence: evidence }),
  };
}

/** The engine did start since it was last replaced, or was found whole a moment ago. */
function backendUsable({ getBackendSelfCheck, selfCheck }: StatusParts): boolean {
  const { startup } = getBackendSelfCheck();
  return startup === 'started' || (startup !== 'failed' && selfCheck.recentlyVerified());
}
