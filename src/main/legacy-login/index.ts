/** macOS: rescues a login that an earlier build sealed and this process can't open, before the user is asked. */
import { accountTransitionBlocked, fetchMe, nativeStorageReady } from '../accounts/index.ts';
import { rawRelayEnv } from '../cloud/index.ts';
import { isBackendUpdateInFlight } from '../engine-state/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import { commitAuthenticatedSessionAndRestart, type RootExit } from '../root-switch/index.ts';
import { getRootState } from '../roots/index.ts';
import { type LegacyHelper, ownHelper, recoverLegacyCandidate } from './exchange.ts';
import { type LegacyMigrationResult, migrateLegacySession } from './migration.ts';

export type { LegacyHelper };

let legacyMigrationAttempted = false;

/** Once for each process. After "migrated-restarting" the relaunch is under way; else the root stays in recovery. */
export async function tryMigrateLegacySession(
  exit: RootExit,
  startupCurrent: () => boolean,
  helper = ownHelper(),
): Promise<LegacyMigrationResult> {
  const state = getRootState();
  const applies = helper.platform === 'darwin' && nativeStorageReady() && state?.recoveryReason === 'decrypt-failed';
  const identityUrl = applies && rawRelayEnv()?.identityUrl;
  if (legacyMigrationAttempted || !state || !identityUrl) return { kind: 'not-applicable' };
  legacyMigrationAttempted = true;

  return migrateLegacySession({
    root: enginePaths.OSTREL_HOME,
    pointerFile: state.pointerFile,
    admitted: () => startupCurrent() && getRootState() === state && rawRelayEnv()?.identityUrl === identityUrl,
    busy: () => !startupCurrent() || isBackendUpdateInFlight() || accountTransitionBlocked(),
    recover: (cipher) => recoverLegacyCandidate(cipher, helper),
    prove: (token) => fetchMe(token, identityUrl),
    commit: (token, accountId, snapshot) => commitAuthenticatedSessionAndRestart(exit, { token, accountId, snapshot }),
  });
}
