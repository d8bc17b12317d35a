import type { Machine } from './engine-home.ts';
import { createInstallationOrigin } from './installation-origin.ts';
import { createRootContext } from './root-context.ts';
import { nextRootAfter, openStartupRoot } from './startup.ts';

const context = createRootContext();

/** The data root that this process opened, and the leases on it. */
export const {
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
} = context;

/** Chooses the data root of this launch; before anything that reads `OSTREL_HOME`. */
export const applyStartupDataRoot = (userData: string, machine?: Machine) =>
  openStartupRoot(context, userData, machine);

/** The root of the account that a guest has just signed in to; the next launch opens it. */
export function rootOfGuestsAccount(): string | undefined {
  const state = getRootState();
  const next = state?.decision.kind === 'guest' ? nextRootAfter(state) : undefined;
  return next?.kind === 'account' ? next.root : undefined;
}

export const {
  captureInstallationOrigin,
  consumeInstallationOrigin,
  getInstallationOrigin,
  markInstallationDefaultApplied,
} = createInstallationOrigin();

export { ensureGuestRoot, ensureRoot, linkSharedProgram } from './create-root.ts';
export {
  type ArtifactCapabilities,
  getArtifactCapabilities,
  locateArtifact,
  shippedResources,
} from './distribution.ts';
export { defaultOstrelHome, ostrelHomeOverrideFile } from './engine-home.ts';
export {
  createFileOnce,
  discardStaged,
  FLUSHES_FOLDERS,
  flushFolder,
  isDiskFull,
  isMissing,
  presence,
  replaceFile,
  stageFile,
} from './files.ts';
export {
  accountRootFor,
  accountsBaseFor,
  normalizeAccountId,
  normalizeOrgId,
  orgRootFor,
  sameDir,
} from './identity.ts';
export { type MakerMirrors, readMakerMirrors } from './maker-mirrors.ts';
export {
  type ClaimSource,
  keepDamagedOwnerFile,
  OWNER_FILE,
  ownerAccountId,
  ownerKey,
  ownerText,
  type RootOwner,
  RootOwnerError,
  type RootOwnerRecord,
  readOwner,
  writeOrgOwnerIfAbsent,
  writeOwnerIfAbsent,
} from './owner-file.ts';
export { POINTER_FILE, pointerText, type RootPointerRecord, readPointer, writePointer } from './pointer-file.ts';
export type { RecoveryReason, RootLease, RootState } from './root-context.ts';
export { SESSION_FILE_NAME } from './startup.ts';
