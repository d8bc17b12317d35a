import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import {
  markLoginGateCompleted,
  type PreparedSessionCommit,
  prepareSessionForAccount,
  readySafeStorage,
} from '../accounts/index.ts';
import {
  ensureGuestRoot,
  ensureRoot,
  linkSharedProgram,
  type RootOwner,
  type RootPointerRecord,
  readOwner,
  readPointer,
  SESSION_FILE_NAME,
  sameDir,
  writeOrgOwnerIfAbsent,
} from '../roots/index.ts';
import { type RootIdentity, requireRootState, rootMetadataTransaction } from './metadata.ts';

export interface RootSwitchRequest extends RootIdentity {
  target: string;
  /** Of a login that the service has confirmed. */
  token: string;
  /** The caller has proved the target to be this identity's, whatever its owner file says. */
  proven?: boolean;
}

/** How this process lets go of its root. */
export interface RootExit {
  /** True when nothing runs under the root any more. */
  retireRuntimes(onPortConflict?: (port: number) => void): Promise<boolean>;
  relaunch(): void;
}

/** The steps of one transition; all writes share one undo log. */
export interface RootSwitchDeps extends RootExit {
  encryptionAvailable(): boolean;
  prepareSessionTo(request: RootSwitchRequest): PreparedSessionCommit;
  ensureRoot(request: RootSwitchRequest): void;
  /** Answers the guest's root. */
  ensureGuest(): string;
  writePointer(pointer: RootPointerRecord): void;
  verifyPointer(pointer: RootPointerRecord): boolean;
  markLoginCompletedAt(root: string): void;
  rollbackMetadata(): boolean;
}

const identityOf = (record: RootOwner | RootPointerRecord) =>
  typeof record === 'object' && record && record.kind !== 'guest'
    ? { accountId: record.accountId, orgId: record.kind === 'org' ? record.orgId : undefined }
    : undefined;

function isOwnedBy(owner: RootOwner, { accountId, orgId }: RootIdentity): boolean {
  const found = identityOf(owner);
  return found?.accountId === accountId && found.orgId === orgId;
}

/** With `identityPick` a personal root gets a fresh ticket for the choice of the work identity. */
export function createSwitchDeps(exit: RootExit, { identityPick = false } = {}): RootSwitchDeps {
  const { legacyRoot, pointerFile } = requireRootState();
  const transaction = rootMetadataTransaction();

  /** An owner file that can't be read may be sound, so no proof overrules it. */
  function standingOf(request: RootSwitchRequest): 'own' | 'damaged' | 'refused' {
    const owner = readOwner(request.target);
    if (owner === null || isOwnedBy(owner, request)) return 'own';
    return request.proven && owner !== 'unknown' ? 'damaged' : 'refused';
  }

  return {
    ...exit,
    encryptionAvailable: readySafeStorage.available,

    prepareSessionTo(request) {
      const { target, token, accountId } = request;
      if (standingOf(request) === 'refused') return { ok: false, error: 'session-persist-failed' };
      mkdirSync(target, { recursive: true, mode: 0o700 });
      return prepareSessionForAccount(token, accountId, { file: join(target, SESSION_FILE_NAME) });
    },

    ensureRoot(request) {
      const { target, accountId, orgId } = request;
      const personal = { kind: 'account', accountId, claimedBy: 'created' } as const;
      if (standingOf(request) === 'damaged') {
        const claimedAt = new Date().toISOString();
        transaction.replaceDamagedOwner(
          target,
          orgId ? { v: 2, kind: 'org', accountId, orgId, claimedAt } : { v: 1, ...personal, claimedAt },
        );
      }
      const onCreated = transaction.ownerCreated(target);
      if (orgId) {
        writeOrgOwnerIfAbsent(target, accountId, orgId, { onCreated });
        linkSharedProgram(target, legacyRoot);
      } else {
        ensureRoot(target, personal, legacyRoot, onCreated);
        if (identityPick) transaction.identityPick(target, accountId);
      }
    },

    ensureGuest: () => ensureGuestRoot(legacyRoot, transaction.ownerCreated),
    writePointer: transaction.pointer,

    verifyPointer(pointer) {
      const read = readPointer(pointerFile);
      if (!read || !sameDir(read.root, pointer.root)) return false;
      return JSON.stringify(identityOf(read)) === JSON.stringify(identityOf(pointer));
    },

    markLoginCompletedAt: markLoginGateCompleted,
    rollbackMetadata: transaction.rollback,
  };
}
