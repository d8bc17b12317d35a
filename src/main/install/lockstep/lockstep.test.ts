import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { BackendUpdateStatus } from '../../../shared/engine/update.ts';
import { RunFailure } from '../run-failure.ts';
import { loadUpdateState } from './attempts.ts';
import { createLockstep, type LockstepParts } from './index.ts';
import { decideLockstep } from './refs.ts';

const REF = 'v0.9.7-r2';

beforeEach(() => {
  const home = mkdtempSync(join(tmpdir(), 'lockstep-'));
  vi.stubEnv('OSTREL_HOME', home);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => rmSync(home, { recursive: true }));
});

function start(own: Partial<LockstepParts> = {}) {
  const published: (BackendUpdateStatus | null)[] = [];
  const lockstep = createLockstep({
    ref: () => REF,
    installedRef: () => 'v0.9.6',
    installed: () => true,
    inUse: () => true,
    whenFree: async () => {},
    captureLease: () => () => true,
    updateInFlight: () => false,
    update: async () => ({}),
    publish: (status) => void published.push(status),
    ...own,
  });
  return { ...lockstep, published, states: () => published.map((status) => status?.state) };
}

const diagnostic = { phase: 'post-install', component: 'engine-startup', cause: 'start-failed' } as const;
const failing = () => Promise.reject(new RunFailure('startup-failed', { diagnostic }));

test.each([
  [null, 'update'],
  [REF, 'none'],
  ['v0.9.7-r3', 'update'],
  ['v0.9', 'update'],
  ['v0.9.8', 'warn-backend-newer'],
  ['0.10.0', 'warn-backend-newer'],
])('installed %s: %s', (installed, action) => expect(decideLockstep(REF, installed)).toBe(action));

test.each([
  ['v0.9.7-r2', 'brightwell-3.0.0', 'update'],
  ['brightwell-3.0.0', 'v0.9.7-r2', 'update'],
  ['brightwell-2.9.0', 'brightwell-3.0.0', 'update'],
  ['brightwell-3.0.0', 'brightwell-2.9.0', 'warn-backend-newer'],
  ['v8-1', 'v7-2', 'warn-backend-newer'],
])('from %s to %s, as makers name them: %s', (installed, embedded, action) =>
  expect(decideLockstep(embedded, installed)).toBe(action),
);

test('after two failed starts only the user begins another attempt', async () => {
  for (const _ of [1, 2]) await start({ update: failing }).runBackendLockstep();
  const third = start();
  expect(third.getBackendUpdateStatus()).toBeNull();
  await third.runBackendLockstep();
  const blocked = { state: 'blocked', blockReason: 'attempts-exhausted', attempts: 2, error: 'startup-failed' };
  expect(third.published).toEqual([{ ...blocked, target: REF, diagnostic }]);

  expect([third.retryBackendLockstep(), third.retryBackendLockstep()]).toEqual([true, false]);
  await expect.poll(third.states).toEqual(['blocked', 'running', 'done']);
  expect(loadUpdateState(REF)).toEqual({ attempts: 0 });
});

test('a failure is repaired although another data root has stamped the engine meanwhile', async () => {
  await start({ update: failing }).runBackendLockstep();
  const next = start({ installedRef: () => REF });
  await next.runBackendLockstep();
  expect(next.states()).toEqual(['running', 'done']);
});

test('until nobody needs the engine, an update is neither told of nor counted', async () => {
  const free = Promise.withResolvers<void>();
  const whenFree = vi.fn(() => free.promise);
  const needed = () => Promise.reject(new RunFailure('engine-needed'));
  const update = vi.fn(async () => ({})).mockImplementationOnce(needed);
  const lockstep = start({ whenFree, update });
  const ended = lockstep.runBackendLockstep();
  expect([lockstep.getBackendUpdateStatus(), loadUpdateState(REF).attempts]).toEqual([null, 0]);
  free.resolve();
  await ended;
  // Somebody began to work on it after all, while the update was being prepared.
  expect(lockstep.states()).toEqual(['running', undefined, 'running', 'done']);
  expect(whenFree).toHaveBeenCalledTimes(2);
});

test('whoever signs in just after the start hears of no update that was kept from beginning', async () => {
  let isSigningIn = true;
  const lockstep = start({ captureLease: () => () => !isSigningIn });
  const ended = lockstep.runBackendLockstep();
  await new Promise(setImmediate);
  expect(lockstep.published).toEqual([]);
  isSigningIn = false;
  await ended;
  expect(lockstep.states()).toEqual(['running', 'done']);
});

test('an engine that is not in use waits, unless the user replaces it meanwhile', async () => {
  const free = Promise.withResolvers<void>();
  const lockstep = start({ whenFree: () => free.promise });
  const ended = lockstep.runBackendLockstep();
  await lockstep.report(() => true, failing);
  free.resolve();
  await ended;
  expect(lockstep.states()).toEqual(['running', 'error']);
});

test('a locked data root counts no attempt, and hears nothing of another one', async () => {
  const locked = start({ captureLease: () => () => false });
  expect(locked.retryBackendLockstep()).toBe(false);
  expect(locked.published).toEqual([{ state: 'blocked', error: 'root-locked', target: REF }]);
  expect(loadUpdateState(REF).attempts).toBe(0);

  let holds = true;
  function update() {
    holds = false;
    return failing();
  }
  const moved = start({ captureLease: () => () => holds, update });
  await moved.runBackendLockstep();
  expect(moved.states()).toEqual(['running']);
  expect(moved.getBackendUpdateStatus()).toEqual({ state: 'error', error: 'root-locked', target: REF });
});
