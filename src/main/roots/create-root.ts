import { existsSync, lstatSync, mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { removeWhenFree } from '../../platform/files/index.ts';
import { guestRootFor, sameDir } from './identity.ts';
import {
  keepDamagedOwnerFile,
  OWNER_FILE,
  type OwnerWriting,
  type RootClaimant,
  RootOwnerError,
  readOwner,
  writeOwnerIfAbsent,
} from './owner-file.ts';

/** What every data root shares with the install root: the engine's program and its models. */
const SHARED_PROGRAM_ENTRIES = ['ostrel-agent', 'node', 'bin', 'lsp', 'git', 'models'] as const;

/** Creates the root if needed, makes sure that it is the claimant's own, and links the engine into it. */
export function ensureRoot(
  root: string,
  claimant: RootClaimant,
  installRoot: string,
  onOwnerCreated?: OwnerWriting['onCreated'],
) {
  mkdirSync(root, { recursive: true, mode: 0o700 });
  const owner = writeOwnerIfAbsent(root, claimant, { onCreated: onOwnerCreated });
  const owned =
    claimant.kind === 'guest'
      ? owner.kind === 'guest'
      : owner.kind === 'account' && owner.accountId === claimant.accountId;
  if (!owned) throw new RootOwnerError(root, 'owner-mismatch');
  linkSharedProgram(root, installRoot);
  return owner;
}

/** Answers the guest's root. Its name says whose it is: a damaged owner file there must not keep everybody out. */
export function ensureGuestRoot(installRoot: string, onOwnerCreated?: (root: string) => OwnerWriting['onCreated']) {
  const root = guestRootFor(installRoot);
  const owner = readOwner(root);
  if (owner === 'corrupt' || (owner !== null && owner !== 'unknown' && owner.kind !== 'guest')) {
    keepDamagedOwnerFile(root);
    removeWhenFree(join(root, OWNER_FILE));
  }
  ensureRoot(root, { kind: 'guest' }, installRoot, onOwnerCreated?.(root));
  return root;
}

/** Links what the install root has and the root has not; gives the names of the new links. */
export function linkSharedProgram(root: string, installRoot: string, platform = process.platform): string[] {
  if (sameDir(root, installRoot)) return [];
  // Models are downloaded later, by whichever root needs them first.
  const models = join(installRoot, 'models');
  if (!existsSync(models)) mkdirSync(models, { recursive: true, mode: 0o700 });
  return SHARED_PROGRAM_ENTRIES.filter((name) => {
    const target = join(installRoot, name);
    const link = join(root, name);
    // A dangling link counts as taken too.
    if (!existsSync(target) || lstatSync(link, { throwIfNoEntry: false })) return false;
    symlinkSync(target, link, platform === 'win32' ? 'junction' : 'dir');
    return true;
  });
}
