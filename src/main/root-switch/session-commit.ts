import type { RootSwitchResult } from '../../shared/account.ts';
import { loadSession, prepareSessionForAccount, stageIdentityPick } from '../accounts/index.ts';
import { isBackendUpdateInFlight } from '../engine-state/index.ts';
import { enginePaths } from '../profile-paths/index.ts';
import {
  captureRootLease,
  clearRootRecoveryProof,
  getRootState,
  ownerKey,
  type RootLease,
  readOwner,
} from '../roots/index.ts';
import type { ExpectedSource, StagedFileChange } from '../shared-files/index.ts';
import { pointerTo, rootMetadataTransaction } from './metadata.ts';
import type { RootExit } from './switch-deps.ts';
import { restartCurrentRoot } from './transitions.ts';

/** The session file as somebody captured it who wants to replace exactly that. */
export interface LegacySessionSnapshot {
  cipher: Uint8Array;
  filesCurrent(): boolean;
  sourceVersion(): string;
  isCurrent(): boolean;
}

/** What binds the root to the account, between the login's publication and its taking effect. */
export interface RootSteps {
  commitRoot?(): void;
  rollbackRoot?(): unknown;
}

interface SessionCommit extends RootSteps {
  token: string;
  accountId: string;
  snapshot?: LegacySessionSnapshot;
  identityPick?: boolean;
}

/** Puts a confirmed login into the active root: all of it, or nothing. */
export function commitAuthenticatedSession(commit: SessionCommit): boolean {
  const { token, accountId, snapshot } = commit;
  if (isBackendUpdateInFlight()) return false;
  const expectedFile: ExpectedSource | undefined = snapshot && {
    bytes: Buffer.from(snapshot.cipher),
    current: snapshot.filesCurrent,
    version: snapshot.sourceVersion,
  };
  const session = prepareSessionForAccount(token, accountId, { expectedFile });
  if (!session.ok) return false;

  let marker: StagedFileChange | undefined;
  try {
    if (!session.publish()) throw new Error('session-persist-failed');
    commit.commitRoot?.();
    marker = commit.identityPick ? stageIdentityPick(enginePaths.OSTREL_HOME, accountId) : undefined;
    if (marker && !marker.publish()) throw new Error('identity-choice-unavailable');
    if (!session.finalize()) throw new Error('session-persist-failed');
    clearRootRecoveryProof();
    return true;
  } catch (error) {
    console.error('[auth] the login was not kept:', (error as Error).message);
    marker?.rollback();
    commit.rollbackRoot?.();
    session.rollback();
    return false;
  }
}

/** The same for a process that must not go on as it is: its engines end first, and it relaunches afterwards. */
export async function commitAuthenticatedSessionAndRestart(
  exit: RootExit,
  commit: SessionCommit,
): Promise<RootSwitchResult> {
  const { accountId, snapshot } = commit;
  if (snapshot && !snapshot.isCurrent()) return { ok: false, error: 'switch-root-failed' };
  const root = enginePaths.OSTREL_HOME;
  const state = getRootState();
  const [token, owner] = [loadSession(), ownerKey(readOwner(root))];
  const transaction = rootMetadataTransaction();
  let lease: RootLease | undefined;

  function isCurrent(): boolean {
    lease ??= captureRootLease(() => false); // only now: the restart itself has just moved the epoch
    if (snapshot && !(lease() && snapshot.filesCurrent())) return false;
    return state !== null && getRootState() === state && loadSession() === token && ownerKey(readOwner(root)) === owner;
  }

  const steps: RootSteps = {
    commitRoot() {
      commit.commitRoot?.();
      if (!state?.upgradeAdoptionPending) return;
      transaction.claim(root, accountId, 'session');
      transaction.pointer(pointerTo(root, { accountId }, true));
    },
    rollbackRoot() {
      transaction.rollback();
      commit.rollbackRoot?.();
    },
  };
  const commitAfterRetirement = () => commitAuthenticatedSession({ ...commit, ...steps });
  return restartCurrentRoot({ ...exit, isCurrent, commitAfterRetirement });
}
