import { join } from 'node:path';
import { invalidateRootOwnerCache, stageIdentityPick } from '../accounts/index.ts';
import {
  type ClaimSource,
  getRootState,
  keepDamagedOwnerFile,
  OWNER_FILE,
  ownerText,
  pointerText,
  RootOwnerError,
  type RootOwnerRecord,
  type RootPointerRecord,
  type RootState,
  writeOwnerIfAbsent,
} from '../roots/index.ts';
import { prepareFileReplacement, removeIfUnchanged, type StagedFileChange } from '../shared-files/index.ts';

export function requireRootState(): RootState {
  const state = getRootState();
  if (!state) throw new Error('data-roots-not-initialized');
  return state;
}

/** Writes of owner, pointer and marker files that can be taken back together. Each throws when it didn't take effect. */
export function rootMetadataTransaction() {
  const undo: (() => boolean)[] = [];

  function publish(change: StagedFileChange, failure: string): void {
    undo.push(change.rollback);
    if (!change.publish()) throw new Error(failure);
  }

  const ownerCreated = (root: string) => (bytes: Uint8Array) =>
    void undo.push(() => removeIfUnchanged(join(root, OWNER_FILE), bytes));

  return {
    ownerCreated,

    /** Gives a root without an owner to the account. */
    claim(root: string, accountId: string, claimedBy: ClaimSource): void {
      const claimant = { kind: 'account', accountId, claimedBy } as const;
      const owner = writeOwnerIfAbsent(root, claimant, { onCreated: ownerCreated(root) });
      invalidateRootOwnerCache();
      if (owner.kind !== 'account' || owner.accountId !== accountId) throw new RootOwnerError(root, 'owner-mismatch');
    },

    /** By one rename: a root without an owner file, even for a moment, would open for anybody. */
    replaceDamagedOwner(root: string, owner: RootOwnerRecord): void {
      const file = join(root, OWNER_FILE);
      keepDamagedOwnerFile(root);
      publish(prepareFileReplacement(file, Buffer.from(ownerText(owner))), 'owner-corrupt');
      invalidateRootOwnerCache();
    },

    identityPick(root: string, accountId: string): void {
      const marker = stageIdentityPick(root, accountId);
      if (marker) publish(marker, 'identity-choice-unavailable');
    },

    pointer(pointer: RootPointerRecord): void {
      const { pointerFile, legacyRoot } = requireRootState();
      const text = pointerText({ ...pointer, legacyRoot });
      publish(prepareFileReplacement(pointerFile, Buffer.from(text)), 'root-pointer-commit-failed');
    },

    /** Newest first; false when somebody else's write stood in the way of a step. */
    rollback(): boolean {
      const undone = undo
        .splice(0)
        .reverse()
        .map((step) => step());
      invalidateRootOwnerCache();
      return !undone.includes(false);
    },
  };
}

export interface RootIdentity {
  accountId: string;
  orgId?: string;
}

export function pointerTo(root: string, { accountId, orgId }: RootIdentity, pendingBind = false): RootPointerRecord {
  const pending = pendingBind ? { pendingBind } : {};
  return orgId
    ? { v: 2, kind: 'org', root, accountId, orgId, ...pending }
    : { v: 1, root, kind: 'account', accountId, ...pending };
}
