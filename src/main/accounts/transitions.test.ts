/*
 * Drives the account transitions with plain closures standing in for the data roots and the engine
 * update, and a spy for the invalidation. Each case builds its own instance, so a lock or proof
 * left over from one can't reach the next.
 */
import { expect, test, vi } from 'vitest';
import { createAccountTransitions } from './transitions.ts';

function create({ active = true, updating = false } = {}) {
  const invalidate = vi.fn();
  const transitions = createAccountTransitions({
    dataRootsActive: () => active,
    invalidate,
    updateInFlight: () => updating,
  });
  return { ...transitions, invalidate };
}

const busy = { ok: false, error: 'switch-busy' };

test('only one change of the login runs at a time, and a failed one lets the next in', async () => {
  const { withAuthMutation, authBusy, invalidate } = create();
  // The first change stays open until the test rejects it, so the second call is sure to meet a
  // held lock.
  const { promise, reject } = Promise.withResolvers<string>();
  const first = withAuthMutation(() => promise);
  // withAuthMutation takes the lock before its first await, so it is held as soon as the call
  // returns its promise.
  expect(authBusy()).toBe(true);
  expect(invalidate).toHaveBeenCalledTimes(1);
  const second = vi.fn();
  expect(await withAuthMutation(second)).toEqual(busy);
  expect(second).not.toHaveBeenCalled();

  reject(new Error('no network'));
  await expect(first).rejects.toThrow('no network');
  expect(await withAuthMutation(async () => 'done')).toBe('done');
});

test('a pending relaunch and an engine update hold every change back', async () => {
  const { rootTransition, withAuthMutation } = create();
  rootTransition.relaunchPending = true;
  expect(await withAuthMutation(async () => 'done')).toEqual(busy);
  expect(await create({ updating: true }).withAuthMutation(async () => 'done')).toEqual(busy);
});

test('without data roots nothing is locked', async () => {
  const { withAuthMutation, authBusy, invalidate } = create({ active: false });
  // The lock is looked at from inside the action, the one moment at which it would be held if data
  // roots were active.
  await withAuthMutation(async () => expect(authBusy()).toBe(false));
  expect(invalidate).not.toHaveBeenCalled();
});

test('a proof counts once, for its own operation', () => {
  const { registerIdentitySwitchProof, consumeIdentitySwitchProof } = create();
  const [result, operation] = [{ ok: true }, {}];
  registerIdentitySwitchProof(result, operation, () => true);
  // A wrong operation must leave the proof in place, or the matching call below would get
  // undefined too.
  expect(consumeIdentitySwitchProof(result, {})).toBeUndefined();
  // Proofs are keyed by the identity of the result object, so a copy with equal fields finds none.
  expect(consumeIdentitySwitchProof({ ...result }, operation)).toBeUndefined();
  expect(consumeIdentitySwitchProof(result, operation)).toBe(true);
  expect(consumeIdentitySwitchProof(result, operation)).toBeUndefined();
});
