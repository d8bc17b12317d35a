import type { Presence } from './files.ts';
import { guestRootFor, isAccountsChild, sameDir } from './identity.ts';
import type { RootOwner, RootOwnerRecord } from './owner-file.ts';
import type { RootPointerRecord } from './pointer-file.ts';
import type { RootDecision } from './root-context.ts';

export interface InstallRootInputs {
  /** `OSTREL_HOME` of the first launch of this process tree; undefined at that launch. */
  bootMarker: string | undefined;
  ostrelHome: string | undefined;
  pointerLegacyRoot: string | undefined;
  override: string;
  defaultHome: string;
}

/** The engine home that holds the engine's program, whichever data root is open. */
export function resolveLegacyRoot(inputs: InstallRootInputs): string {
  const { bootMarker, override, defaultHome } = inputs;
  const given = inputs.ostrelHome?.trim() ?? '';
  const fromPointer = inputs.pointerLegacyRoot ?? '';
  if (bootMarker !== undefined) return bootMarker.trim() || override || fromPointer || defaultHome;
  if (!given) return override || defaultHome;
  // An account's root was passed on by an application of another process tree: it is never the install root.
  return isAccountsChild(given) ? fromPointer || override || defaultHome : given;
}

interface StartupInputs {
  installRoot: string;
  pointer: RootPointerRecord | null;
  disabled: boolean;
  exists: (path: string) => Presence;
  readOwner: (root: string) => RootOwner;
  hasSessionFile: (root: string) => Presence;
}

/** Which data root this launch opens. A question that fails never counts as "no": the root under question is kept. */
export function resolveStartupRoot(inputs: StartupInputs): RootDecision {
  const { installRoot, pointer, exists, readOwner, hasSessionFile } = inputs;
  if (inputs.disabled) return keep(installRoot, 'disabled');

  let candidate = installRoot;
  let dropPointer = false;
  const guest = (reason: RootDecision['reason']): RootDecision => {
    return { root: guestRootFor(installRoot), kind: 'guest', reason, ensureGuest: true, dropPointer };
  };
  if (pointer) {
    const present = exists(pointer.root);
    const owner = present ? readOwner(pointer.root) : null;
    if (present === null || owner === 'unknown') return undecidable(pointer.root);
    // Owner file and login are both gone, but the pointer still knows that the install root is somebody's.
    if (present && owner === null && isLastWitness(pointer, inputs)) return guest('owner-logged-out');
    if (pointsHome(pointer, owner)) candidate = pointer.root;
    else dropPointer = true;
  }

  const owner = readOwner(candidate);
  if (owner === 'unknown') return undecidable(candidate);
  if (owner === 'corrupt') return guest('owner-corrupt');
  if (owner?.kind === 'guest') {
    // The install root is never the guest's: that file has taken the place of an account's.
    if (sameDir(candidate, installRoot)) return guest('owner-corrupt');
    return { root: candidate, kind: 'guest', reason: 'guest-pointer', ensureGuest: false, dropPointer };
  }

  const signedIn = hasSessionFile(candidate);
  if (signedIn === null) return undecidable(candidate);
  if (owner === null) return { ...keep(candidate, 'unowned'), dropPointer };
  if (!signedIn) return guest('owner-logged-out');
  return {
    root: candidate,
    kind: owner.kind,
    accountId: owner.accountId,
    ...(owner.kind === 'org' && { orgId: owner.orgId }),
    reason: sameDir(candidate, installRoot) ? 'legacy-owned' : 'pointer',
    ensureGuest: false,
    dropPointer,
  };
}

/** Nothing is created and nothing removed until somebody can tell whose root it is. */
export const undecidable = (root: string): RootDecision => keep(root, 'identity-unknown');

function keep(root: string, reason: RootDecision['reason']): RootDecision {
  return { root, kind: 'legacy', reason, ensureGuest: false, dropPointer: false };
}

const isLastWitness = (pointer: RootPointerRecord, { installRoot, hasSessionFile }: StartupInputs) =>
  pointer.kind === 'account' && sameDir(pointer.root, installRoot) && hasSessionFile(installRoot) === false;

function pointsHome(pointer: RootPointerRecord, owner: RootOwnerRecord | null | 'corrupt'): boolean {
  if (owner === null || owner === 'corrupt' || owner.kind !== pointer.kind) return false;
  if (owner.kind === 'guest' || pointer.kind === 'guest') return true;
  if (owner.accountId !== pointer.accountId) return false;
  return owner.kind !== 'org' || pointer.kind !== 'org' || owner.orgId === pointer.orgId;
}
