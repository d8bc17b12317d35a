import { join } from 'node:path';
import { ensureGuestRoot } from './create-root.ts';
import { defaultOstrelHome, type Machine, readOstrelHomeOverride, thisMachine } from './engine-home.ts';
import { presence } from './files.ts';
import { isAccountsChild } from './identity.ts';
import { readOwner } from './owner-file.ts';
import { clearPointer, POINTER_FILE, RootMetadataUnavailable, readPointer } from './pointer-file.ts';
import type { RootContext, RootDecision, RootState } from './root-context.ts';
import { resolveLegacyRoot, resolveStartupRoot, undecidable } from './startup-decision.ts';

/** The encrypted login of a root; its presence counts as signed in. */
export const SESSION_FILE_NAME = 'desktop-auth-session.bin';

/**
 * Chooses this launch's data root and puts it into the environment, for this process and all that it starts.
 * Throws when the guest root can't be made; the environment is then unchanged.
 */
export function openStartupRoot(context: RootContext, userData: string, machine: Machine = thisMachine()): void {
  const { env } = machine;
  const pointerFile = join(userData, POINTER_FILE);
  const pointer = readablePointer(pointerFile);
  const bootMarker = env.QUORVEL_BOOT_OSTREL_HOME;
  const installRoot = resolveLegacyRoot({
    bootMarker,
    ostrelHome: env.OSTREL_HOME,
    pointerLegacyRoot: pointer === 'unreadable' ? undefined : pointer?.legacyRoot,
    override: readOstrelHomeOverride(userData),
    defaultHome: defaultOstrelHome(machine),
  });
  const decision = decideRoot(installRoot, pointer, env.QUORVEL_DATA_ROOTS === 'off');

  if (decision.ensureGuest) ensureGuestRoot(installRoot);
  if (decision.dropPointer) dropPointer(pointerFile);

  if (bootMarker === undefined) {
    const given = env.OSTREL_HOME?.trim() ?? '';
    env.QUORVEL_BOOT_OSTREL_HOME = isAccountsChild(given) ? '' : given;
  }
  env.QUORVEL_INSTALL_HOME = installRoot;
  env.OSTREL_HOME = decision.root;
  const unknown = decision.reason === 'identity-unknown';
  context.setRootState({
    decision,
    legacyRoot: installRoot,
    pointerFile,
    ...(unknown && { recoveryReason: 'identity-io-unknown', startupDeferred: true }),
    upgradeAdoptionPending: decision.reason === 'unowned' && hasSessionFile(installRoot) === true,
  });
}

/** The root that the next launch opens if nothing changes until then. */
export const nextRootAfter = ({ legacyRoot, pointerFile }: RootState): RootDecision =>
  decideRoot(legacyRoot, readablePointer(pointerFile));

function decideRoot(installRoot: string, pointer: ReturnType<typeof readablePointer>, disabled = false): RootDecision {
  if (pointer === 'unreadable') return undecidable(installRoot);
  return resolveStartupRoot({ installRoot, pointer, disabled, exists: presence, readOwner, hasSessionFile });
}

const hasSessionFile = (root: string) => presence(join(root, SESSION_FILE_NAME));

function readablePointer(file: string) {
  try {
    return readPointer(file);
  } catch (error) {
    if (error instanceof RootMetadataUnavailable) return 'unreadable';
    throw error;
  }
}

function dropPointer(file: string): void {
  try {
    clearPointer(file);
  } catch {
    // It is looked at afresh, and dropped again, at the next launch.
  }
}
