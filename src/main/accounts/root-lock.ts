import type { DataRootStatus } from '../../bridge/channels/app.ts';
import { ownerAccountId, type RootOwner, type RootState } from '../roots/index.ts';

export interface RootLockParts {
  rootState: () => RootState | null;
  dataRootsActive: () => boolean;
  readOwner: () => RootOwner;
  sessionAccountId: () => string | undefined;
  sessionFileExists: () => boolean;
  sessionNeedsRecovery: () => boolean;
  authBusy: () => boolean;
  invalidate: () => void;
}

/** Whether the active root and the login agree; while they don't, nothing may act on the root's data. */
export function createRootLock(parts: RootLockParts) {
  let owner: { value: RootOwner } | null = null;

  /** Kept until `invalidateRootOwnerCache`, however the reading went. */
  function currentRootOwner(): RootOwner {
    owner ??= { value: parts.readOwner() };
    return owner.value;
  }

  /** Called by whoever writes or takes back an owner file. */
  function invalidateRootOwnerCache(): void {
    parts.invalidate();
    owner = null;
  }

  /** The account that must be signed in here: null for nobody in particular, undefined when that can't be told. */
  function requiredAccount(): string | null | undefined {
    if (!parts.dataRootsActive()) return null;
    const held = currentRootOwner();
    if (held === 'corrupt' || held === 'unknown') return undefined;
    return ownerAccountId(held);
  }

  /** The full test, which opens the session file. */
  function isRootLocked(): boolean {
    const account = requiredAccount();
    if (account === null) return false;
    return account === undefined || parts.sessionNeedsRecovery() || parts.sessionAccountId() !== account;
  }

  /** The test for every request: it only looks whether there is a session file. */
  function isRootLockedFast(): boolean {
    const account = requiredAccount();
    if (account === null) return false;
    return account === undefined || parts.sessionNeedsRecovery() || !parts.sessionFileExists();
  }

  /** The predicate behind every guarded request and every lease that a request captures. */
  function rootUnavailable(): boolean {
    const state = parts.dataRootsActive() ? parts.rootState() : null;
    return (
      parts.authBusy() ||
      state?.upgradeAdoptionPending === true ||
      state?.startupDeferred === true ||
      isRootLockedFast()
    );
  }

  /** What the page learns of the root; answered while it is locked, too. */
  function dataRootStatus(): DataRootStatus {
    const active = parts.dataRootsActive();
    const held = active ? currentRootOwner() : null;
    const state = parts.rootState();
    return {
      active,
      kind: typeof held === 'object' && held !== null ? held.kind : 'legacy',
      locked: rootUnavailable(),
      recoveryRequired: state?.startupDeferred === true,
      ...(state?.recoveryReason && { recoveryReason: state.recoveryReason }),
    };
  }

  return {
    currentRootOwner,
    invalidateRootOwnerCache,
    isRootLocked,
    isRootLockedFast,
    rootUnavailable,
    dataRootStatus,
  };
}
