/*
 * Checks the two layers that tie a data root to its login: the lock, which compares the root's
 * owner with the session, and the guard, which wraps request handlers with such a predicate. The
 * lock cases use plain stubs. The guard cases register handlers through a wrapped
 * `requests.handle` and call them as the transport would; the root context is real, so moving the
 * epoch inside a handler ends the leases captured before.
 */
import { describe, expect, test, vi } from 'vitest';
import type { Caller, Requests } from '../../platform/types.ts';
import type { RootOwner, RootState } from '../roots/index.ts';
import { createRootContext } from '../roots/root-context.ts';
import { createRootLock, type RootLockParts } from './root-lock.ts';
import { createRootLockGuard, LOCK_ALLOWED_CHANNELS } from './root-lock-guard.ts';

const account: RootOwner = { v: 1, kind: 'account', accountId: '7', claimedAt: '', claimedBy: 'session' };
const state: RootState = {
  decision: { root: '/r', kind: 'account', accountId: '7', reason: 'pointer', ensureGuest: false, dropPointer: false },
  legacyRoot: '/engine',
  pointerFile: '/pointer',
  upgradeAdoptionPending: false,
};

function lock(parts: Partial<RootLockParts> & { owner?: RootOwner } = {}) {
  // The default replaces undefined but not null, so the row with `owner: null` really tests a root
  // without an owner.
  const { owner = account } = parts;
  return createRootLock({
    rootState: () => state,
    dataRootsActive: () => true,
    readOwner: () => owner,
    sessionAccountId: () => '7',
    sessionFileExists: () => true,
    sessionNeedsRecovery: () => false,
    authBusy: () => false,
    invalidate: () => {},
    ...parts,
  });
}

// The flags are the quick test, then the full one. They differ for another account: its session
// file exists, so the quick test finds nothing wrong, while the full one compares '8' with '7' and
// locks.
test.each<[string, Parameters<typeof lock>[0], fast: boolean, full: boolean]>([
  ['its own account', {}, false, false],
  ['another account', { sessionAccountId: () => '8' }, false, true],
  ['nobody', { sessionFileExists: () => false, sessionAccountId: () => undefined }, true, true],
  ['a login that can’t be read', { sessionNeedsRecovery: () => true }, true, true],
  ['no owner and no login', { owner: null, sessionFileExists: () => false }, false, false],
  ['a guest', { owner: { v: 1, kind: 'guest', claimedAt: '' }, sessionFileExists: () => false }, false, false],
  ['a corrupt owner', { owner: 'corrupt' }, true, true],
  ['an unreadable owner', { owner: 'unknown' }, true, true],
  ['a corrupt owner, data roots off', { owner: 'corrupt', dataRootsActive: () => false }, false, false],
])('a root with %s', (_, parts, fast, full) => {
  // The lock keeps the owner it has read, so each row needs its own.
  const root = lock(parts);
  expect([root.isRootLockedFast(), root.isRootLocked()]).toEqual([fast, full]);
});

test('a root under change answers nothing but its status', () => {
  expect(lock().dataRootStatus()).toEqual({ active: true, kind: 'account', locked: false, recoveryRequired: false });
  expect(lock({ authBusy: () => true }).rootUnavailable()).toBe(true);
  expect(lock({ rootState: () => ({ ...state, upgradeAdoptionPending: true }) }).rootUnavailable()).toBe(true);
  // A deferred start locks the root although owner and session agree on '7'.
  const deferred = { ...state, startupDeferred: true, recoveryReason: 'decrypt-failed' as const };
  expect(lock({ rootState: () => deferred }).dataRootStatus()).toMatchObject({
    locked: true,
    recoveryRequired: true,
    recoveryReason: 'decrypt-failed',
  });
});

describe('the guard', () => {
  function guarded() {
    const handlers = new Map<string, (...values: unknown[]) => unknown>();
    const requests: Requests = {
      handle: (channel, answer) => void handlers.set(channel, answer as (...values: unknown[]) => unknown),
      listen: () => {},
      openPort: () => {},
    };
    const { invalidateRootEpoch, captureRootLease } = createRootContext();
    // Returns undefined unless a case sets a result. The guard then goes by the reply and the
    // lease, whereas false condemns the reply at once.
    const consumeSwitchProof = vi.fn<() => boolean | undefined>();
    const guard = createRootLockGuard({ captureRootLease, consumeSwitchProof });
    const gate = { locked: false };
    // This predicate refuses whatever it guards. The second installation must replace it, or calls
    // with an open gate would fail below.
    guard.installRootLockIpcGuard(requests, () => true);
    guard.installRootLockIpcGuard(requests, () => gate.locked);
    const call = async (channel: string, answer: (...values: unknown[]) => unknown, ...values: unknown[]) => {
      // Has to follow the installation, since handlers registered earlier stay unwrapped.
      requests.handle(channel, answer);
      return handlers.get(channel)?.({} as Caller, ...values);
    };
    return { call, gate, guard, invalidateRootEpoch, consumeSwitchProof };
  }

  test('serves sixteen channels whatever the lock says, and no other', async () => {
    const { call, gate } = guarded();
    gate.locked = true;
    expect(LOCK_ALLOWED_CHANNELS.size).toBe(16);
    // Allowed channels are registered with the bare answer, with neither predicate nor lease
    // around it.
    for (const channel of LOCK_ALLOWED_CHANNELS) expect(await call(channel, () => 'served')).toBe('served');
    const answer = vi.fn();
    await expect(call('list-cached-sessions', answer)).rejects.toThrow('root-locked');
    expect(answer).not.toHaveBeenCalled();
    gate.locked = false;
    expect(await call('list-cached-sessions', (_, limit) => limit, 30)).toBe(30);
  });

  test('withholds a reply, or an error, that belongs to a root that is gone', async () => {
    const { call, invalidateRootEpoch } = guarded();
    // The gate is open here; what fails is the lease, captured before the handler moved the epoch.
    await expect(call('read-file', async () => invalidateRootEpoch())).rejects.toThrow('root-locked');
    const failing = (error: string, before = () => {}) =>
      call('read-file', () => {
        // Runs inside the handler, thus after the guard took its lease.
        before();
        throw new Error(error);
      });
    await expect(failing('no such file')).rejects.toThrow('no such file');
    await expect(failing('secret of the old root', invalidateRootEpoch)).rejects.toThrow('root-locked');
  });

  test.each<[string, { proof?: boolean; reply: object; moved?: boolean }, object]>([
    [
      'a proven switch',
      { proof: true, moved: true, reply: { ok: true, relaunching: true, root: '/r' } },
      { ok: true, relaunching: true },
    ],
    [
      'a success without proof',
      { reply: { ok: true, relaunching: true } },
      { ok: false, error: 'org-context-changed' },
    ],
    [
      'a proof that broke',
      { proof: false, reply: { ok: false, error: 'x' } },
      { ok: false, error: 'org-context-changed' },
    ],
    [
      'a refusal before anything began',
      { reply: { ok: false, error: 'org-access-denied', reasons: ['left'] } },
      { ok: false, error: 'org-access-denied', reasons: ['left'] },
    ],
    [
      'the same after the root moved',
      { moved: true, reply: { ok: false, error: 'org-access-denied' } },
      { ok: false, error: 'org-context-changed' },
    ],
  ])('judges %s by the switch’s own proof', async (_, { proof, reply, moved }, expected) => {
    const { call, guard, invalidateRootEpoch, consumeSwitchProof } = guarded();
    consumeSwitchProof.mockReturnValue(proof);
    const answer = async () => {
      // Must come before the epoch moves: a lease captured afterwards would still hold, and the
      // refusal in the last row would pass unchanged.
      const complete = guard.captureOrgSwitchControlCompletion();
      if (moved) invalidateRootEpoch();
      // Yields an empty envelope. The guard finds the reply by that object's identity, so a copy
      // of it would not be recognised.
      return complete(reply);
    };
    expect(await call('org:switch', answer)).toEqual(expected);
  });

  test('lets an account deletion answer after it signed out, without the balance', async () => {
    const { call, guard, invalidateRootEpoch } = guarded();
    const deletion = (reply: object) =>
      call('auth-delete-account', async () => {
        const complete = guard.captureAuthDeleteControlCompletion();
        // Ends the guard's lease and the deletion's own. The answer still gets out because the
        // guard settles the envelope before it tests its own lease.
        invalidateRootEpoch();
        return complete(reply);
      });
    expect(await deletion({ ok: true, deleted: true, relaunching: true, note: 'x' })).toEqual({
      ok: true,
      deleted: true,
      relaunching: true,
    });
    // Without a success to acknowledge, the reply becomes a general error and the amount is
    // dropped.
    expect(await deletion({ ok: false, refundableYuan: 12 })).toEqual({ ok: false, error: 'auth-superseded' });
  });
});
