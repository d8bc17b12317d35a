/**
 * The only ways out of a data root. None opens the next root in this process: it stops what runs, writes what the next
 * launch reads, and relaunches. A failure restores the files, and of the processes the gateways come back.
 */
import { isPort, type RootSwitchResult } from '../../shared/account.ts';
import {
  accountTransitionBlocked,
  type PreparedSessionCommit,
  registerIdentitySwitchProof,
  rootTransition,
} from '../accounts/index.ts';
import { isBackendUpdateInFlight } from '../engine-state/index.ts';
import { captureRootLease, invalidateRootEpoch, normalizeOrgId } from '../roots/index.ts';
import { pointerTo } from './metadata.ts';
import type { RootExit, RootSwitchDeps, RootSwitchRequest } from './switch-deps.ts';

const failed = (error: string): RootSwitchResult => ({ ok: false, error });
const captureEpoch = () => captureRootLease(() => false);

function admit(): boolean {
  if (isBackendUpdateInFlight() || accountTransitionBlocked()) return false;
  rootTransition.busy = true;
  invalidateRootEpoch();
  return true;
}

/** Runs one transition alone, and relaunches when its steps name no failure. */
async function transition(exit: RootExit, steps: () => Promise<RootSwitchResult | undefined>) {
  if (!admit()) return failed('switch-busy');
  try {
    const failure = await steps();
    if (failure) return failure;
    rootTransition.relaunchPending = true;
    exit.relaunch();
    return { ok: true, relaunching: true } satisfies RootSwitchResult;
  } finally {
    rootTransition.busy = rootTransition.relaunchPending;
  }
}

async function retirementFailure(exit: RootExit): Promise<RootSwitchResult | undefined> {
  let port: number | undefined;
  const note = (taken: number) => {
    if (isPort(taken)) port = taken;
  };
  const clean = await exit.retireRuntimes(note).catch(() => false); // not proved is not clean
  if (clean) return isBackendUpdateInFlight() ? failed('switch-busy') : undefined;
  return port ? { ok: false, error: 'switch-port-conflict', port } : failed('switch-runtime-not-clean');
}

/** Login, owner, pointer, in this order: after a crash at any step the next launch finds one whole root. */
function commit(request: RootSwitchRequest, deps: RootSwitchDeps): RootSwitchResult | undefined {
  let session: PreparedSessionCommit | undefined;
  try {
    session = deps.prepareSessionTo(request);
    if (!session.ok || !session.publish()) throw new Error('session-persist-failed');
    deps.ensureRoot(request);
    const pointer = pointerTo(request.target, request, true);
    deps.writePointer(pointer);
    if (!deps.verifyPointer(pointer) || !session.finalize()) throw new Error('pointer-unverified');
    deps.markLoginCompletedAt(request.target);
    return undefined;
  } catch (error) {
    deps.rollbackMetadata();
    if (session?.ok) session.rollback();
    console.error('[data-roots] switch failed', { reason: 'commit-unverified', cause: (error as Error).message });
    return failed('switch-root-failed');
  }
}

/** With `operation` the result carries a proof, by which the guard of the requests lets it pass. */
export async function switchToAccountRoot(
  request: RootSwitchRequest,
  deps: RootSwitchDeps,
  operation?: object,
): Promise<RootSwitchResult> {
  let lease: (() => boolean) | undefined;
  const result = await transition(deps, async () => {
    const unmoved = captureEpoch();
    lease = unmoved;
    if (!deps.encryptionAvailable()) return failed('secure-storage-unavailable');
    return (await retirementFailure(deps)) ?? (unmoved() ? commit(request, deps) : failed('switch-root-failed'));
  });
  if (operation && lease) registerIdentitySwitchProof(result, operation, result.ok ? captureEpoch() : lease);
  return result;
}

export async function switchToOrgRoot(
  request: RootSwitchRequest & { orgId: string },
  deps: RootSwitchDeps,
  operation?: object,
): Promise<RootSwitchResult> {
  if (!normalizeOrgId(request.orgId) || !request.accountId) return failed('switch-root-failed');
  return switchToAccountRoot(request, deps, operation);
}

interface RootRestartDeps extends RootExit {
  /** Asked before and after the processes are stopped. */
  isCurrent(): boolean;
  commitAfterRetirement?(): boolean;
}

export function restartCurrentRoot(deps: RootRestartDeps): Promise<RootSwitchResult> {
  const { isCurrent, commitAfterRetirement = () => true } = deps;
  async function steps() {
    if (!isCurrent()) return failed('switch-root-failed');
    const failure = await retirementFailure(deps);
    return failure ?? (isCurrent() && commitAfterRetirement() ? undefined : failed('switch-root-failed'));
  }
  return transition(deps, () => steps().catch(() => failed('switch-runtime-not-clean')));
}

function pointToGuest(deps: RootSwitchDeps) {
  const pointer = { v: 1, root: deps.ensureGuest(), kind: 'guest' } as const;
  deps.writePointer(pointer);
  return pointer;
}

/** The root that is left keeps its login, for a later attempt. */
export function leaveToGuestPreservingSession(deps: RootSwitchDeps): Promise<RootSwitchResult> {
  return transition(deps, async () => {
    const failure = await retirementFailure(deps);
    if (failure) return failure;
    try {
      if (deps.verifyPointer(pointToGuest(deps))) return undefined;
    } catch {
      // Taken back below, as a pointer that reads wrong is.
    }
    deps.rollbackMetadata();
    return failed('switch-root-failed');
  });
}

/** For a root that may not be used any more: relaunches whatever fails. Without its login, no launch opens it again. */
export async function leaveToGuestRoot(deps: RootSwitchDeps): Promise<{ clean: boolean; busy?: true }> {
  if (!admit()) return { clean: false, busy: true };
  rootTransition.relaunchPending = true;
  const clean = await deps.retireRuntimes().catch(() => false); // the next start sweeps what is left
  try {
    pointToGuest(deps);
  } catch (error) {
    console.error('[data-roots] leave-to-guest pointer failed:', (error as Error).message);
  }
  deps.relaunch();
  return { clean };
}
