import { beforeEach, expect, test, vi } from 'vitest';
import { createRootContext, type RootContext, type RootDecision } from './root-context.ts';

let context: RootContext;
beforeEach(() => {
  context = createRootContext();
});

function open(decision: Partial<RootDecision> = {}): void {
  context.setRootState({
    decision: { root: '/u/r', kind: 'legacy', reason: 'unowned', ensureGuest: false, dropPointer: false, ...decision },
    legacyRoot: '/u/engine',
    pointerFile: '/u/pointer',
    upgradeAdoptionPending: true,
  });
}

test('a lease ends with the epoch for ever, with the lock only for a while', () => {
  let locked = false;
  const lease = context.captureRootLease(() => locked);
  locked = true;
  expect(lease()).toBe(false);
  locked = false;
  expect(lease()).toBe(true);
  context.invalidateRootEpoch();
  expect(lease()).toBe(false);
});

test('a listener that fails or leaves takes nothing from the others', () => {
  const heard = vi.fn();
  const leave = context.onRootEpochInvalidated(() => {
    leave();
    throw new Error('broken');
  });
  context.onRootEpochInvalidated(heard);
  context.invalidateRootEpoch();
  context.invalidateRootEpoch();
  expect(heard).toHaveBeenCalledTimes(2);
});

test('only a change of the recovery state moves the epoch', () => {
  context.requireRootRecovery('read-failed');
  expect(context.getRootState()).toBeNull();
  open();
  const moves = vi.fn();
  context.onRootEpochInvalidated(moves);
  const steps: [() => void, number][] = [
    [() => context.requireRootRecovery('read-failed'), 1],
    [() => context.requireRootRecovery('read-failed'), 1],
    [() => context.requireRootRecovery('decrypt-failed'), 2],
    [() => context.deferRootBusinessStartup(), 2],
    [() => context.clearRootRecoveryProof(), 3],
    [() => context.clearRootRecoveryProof(), 3],
    [() => context.markUpgradeAdoptionDone(), 4],
    [() => context.markUpgradeAdoptionDone(), 4],
  ];
  for (const [step, count] of steps) {
    step();
    expect(moves).toHaveBeenCalledTimes(count);
  }
  expect(context.getRootState()).toMatchObject({ startupDeferred: true, upgradeAdoptionPending: false });
});

test.each<[string, Partial<RootDecision>]>([
  ['legacy', { root: '/u/engine', kind: 'account', accountId: '7' }],
  ['guest', { kind: 'guest' }],
  ['guest', { kind: 'legacy', reason: 'identity-unknown' }],
  ['a7', { root: '/u/accounts/a7', kind: 'account', accountId: '7' }],
  ['a7-o12', { root: '/u/accounts/a7-o12', kind: 'org', accountId: '7', orgId: '12' }],
  ['a9007199254740992', { root: '/u/accounts/a9007199254740992', kind: 'account', accountId: '9007199254740993' }],
])('preferences are kept under "%s"', (tag, decision) => {
  expect(context.rootTag()).toBe('legacy');
  open(decision);
  expect(context.rootTag()).toBe(tag);
});
