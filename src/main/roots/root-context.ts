import { basename } from 'node:path';
import { sameDir } from './identity.ts';

/** True while nothing moved under a running operation: ask it after each wait and before each effect. */
export type RootLease = () => boolean;

export interface RootDecision {
  /** The data root that this process opened; `OSTREL_HOME`. */
  root: string;
  /** Whose root it is; "legacy" also where nobody could tell. */
  kind: 'legacy' | 'guest' | 'account' | 'org';
  accountId?: string;
  orgId?: string;
  reason:
    | 'disabled'
    | 'identity-unknown'
    | 'unowned'
    | 'owner-corrupt'
    | 'guest-pointer'
    | 'legacy-owned'
    | 'pointer'
    | 'owner-logged-out';
  /** The guest root is created before it is opened. */
  ensureGuest: boolean;
  /** The pointer named a root that isn't its own, and goes. */
  dropPointer: boolean;
}

export type RecoveryReason = 'identity-io-unknown' | 'read-failed' | 'storage-unavailable' | 'decrypt-failed';

export interface RootState {
  readonly decision: RootDecision;
  /** The install root of this launch. */
  readonly legacyRoot: string;
  readonly pointerFile: string;
  recoveryReason?: RecoveryReason;
  /** Only the recovery window runs; leaving it takes a relaunch. */
  startupDeferred?: boolean;
  /** The install root holds a login from before there were data roots, and waits for its account to adopt it. */
  upgradeAdoptionPending: boolean;
}

export type RootContext = ReturnType<typeof createRootContext>;

/** The data root of a process, and the revision that tells running work when the ground has moved. */
export function createRootContext() {
  let revision = 0;
  let state: RootState | null = null;
  const listeners = new Set<() => void>();

  /** From the first line on, every lease captured before is false for ever. */
  function invalidateRootEpoch(): void {
    revision += 1;
    for (const listener of [...listeners]) {
      try {
        listener();
      } catch {
        // A listener that fails must not keep the others from hearing of it.
      }
    }
  }

  function onRootEpochInvalidated(listener: () => void): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  function captureRootLease(locked: () => boolean): RootLease {
    const captured = revision;
    return () => revision === captured && !locked();
  }

  /** Called once, by the launch. */
  function setRootState(next: RootState): void {
    invalidateRootEpoch();
    state = next;
  }

  const getRootState = () => state;

  /** False before the launch has chosen a root, and where data roots are switched off. */
  const dataRootsActive = () => state !== null && state.decision.reason !== 'disabled';

  function requireRootRecovery(reason: RecoveryReason): void {
    if (!state) return;
    if (state.recoveryReason !== reason || !state.startupDeferred) invalidateRootEpoch();
    state.recoveryReason = reason;
    state.startupDeferred = true;
  }

  function clearRootRecoveryProof(): void {
    if (!state?.recoveryReason) return;
    delete state.recoveryReason;
    invalidateRootEpoch();
  }

  function deferRootBusinessStartup(): void {
    if (!state || state.startupDeferred) return;
    state.startupDeferred = true;
    invalidateRootEpoch();
  }

  function markUpgradeAdoptionDone(): void {
    if (!state?.upgradeAdoptionPending) return;
    invalidateRootEpoch();
    state.upgradeAdoptionPending = false;
  }

  /** Keeps the interface's preferences of one root apart from another's. */
  function rootTag(): string {
    if (!state || sameDir(state.decision.root, state.legacyRoot)) return 'legacy';
    const { kind, root } = state.decision;
    // Not the account's id: an earlier version may have read it otherwise, and the folder keeps its name.
    return kind === 'account' || kind === 'org' ? basename(root) : 'guest';
  }

  return {
    invalidateRootEpoch,
    onRootEpochInvalidated,
    captureRootLease,
    setRootState,
    getRootState,
    dataRootsActive,
    requireRootRecovery,
    clearRootRecoveryProof,
    deferRootBusinessStartup,
    markUpgradeAdoptionDone,
    rootTag,
  };
}
