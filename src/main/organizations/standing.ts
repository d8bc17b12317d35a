import {
  accountTransitionBlocked,
  currentRootOwner,
  isRootLocked,
  loadSession,
  loadSessionAccountId,
} from '../accounts/index.ts';
import { getRootState } from '../roots/index.ts';

/** Who works in the active root, or why that can't be said. `orgId` is absent in their personal root. */
export function readStanding() {
  const state = getRootState();
  if (!state || state.upgradeAdoptionPending || state.startupDeferred || isRootLocked()) return 'root-locked';
  const owner = currentRootOwner();
  const token = loadSession();
  if (!token || !owner || typeof owner === 'string' || owner.kind === 'guest') return 'session-unavailable';
  if (loadSessionAccountId() !== owner.accountId) return 'session-unavailable';
  return {
    token,
    accountId: owner.accountId,
    orgId: owner.kind === 'org' ? owner.orgId : undefined,
    root: state.decision.root,
    installRoot: state.legacyRoot,
  };
}

export type Standing = Exclude<ReturnType<typeof readStanding>, string>;

/** The same, and nothing while the root is being left. */
export function settledStanding(): Standing | undefined {
  const standing = readStanding();
  return typeof standing === 'string' || accountTransitionBlocked() ? undefined : standing;
}
