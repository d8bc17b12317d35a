import { type ClaimSource, ownerAccountId, type RootOwner } from '../roots/index.ts';

export interface LoginRootInput {
  accountId: string;
  currentOwner: RootOwner;
  remoteMode: boolean;
  /** The account's root, when that is another than the active one. */
  existingAccountRoot: string | null;
  newAccountRoot: string;
  /** Null when nobody asked. */
  installBound: boolean | null;
  /** Somebody has signed in on this root before. */
  priorLoginOnRoot: boolean;
  /** Whose the login that was here is proved to be. */
  verifiedPreviousAccountId: string | null;
}

type LoginRootDecision =
  | { action: 'stay' }
  | { action: 'claim'; claimedBy: ClaimSource }
  | { action: 'switch'; target: string }
  | { action: 'blocked'; reason: 'remote-mode' };

/** Where a fresh login belongs. A root without an owner goes only to somebody who can't be a stranger to its data. */
export function decideLoginRoot(input: LoginRootInput): LoginRootDecision {
  const { accountId, currentOwner, existingAccountRoot, newAccountRoot } = input;
  const unowned = currentOwner === null;
  if (ownerAccountId(currentOwner) === accountId) return { action: 'stay' };
  if (input.remoteMode) return unowned ? { action: 'stay' } : { action: 'blocked', reason: 'remote-mode' };
  if (!unowned || existingAccountRoot) return { action: 'switch', target: existingAccountRoot ?? newAccountRoot };
  if (input.verifiedPreviousAccountId === accountId) return { action: 'claim', claimedBy: 'session' };
  if (input.installBound) return { action: 'claim', claimedBy: 'install-binding' };
  if (input.priorLoginOnRoot) return { action: 'switch', target: newAccountRoot };
  return { action: 'claim', claimedBy: 'first-login' };
}
