/*
 * Follows one waiting verification through two replacements.
 */
import { expect, test } from 'vitest';
import { createUpdateFlag } from './update-flag.ts';

test('a verification begins only once no replacement runs', async () => {
  const flag = createUpdateFlag();
  flag.markBackendUpdateInFlight(true);
  flag.markBackendUpdateInFlight(true);
  // The repeated true changed nothing, so it isn't counted.
  expect(flag.backendUpdateGeneration()).toBe(1);

  let acquired = false;
  const lease = flag.acquireBackendVerificationLease().then(() => {
    acquired = true;
  });
  flag.markBackendUpdateInFlight(false);
  // Set again before the waiter could run: it wakes, finds the flag up and waits for the next
  // promise.
  flag.markBackendUpdateInFlight(true);
  await new Promise(setImmediate);
  expect(acquired).toBe(false);

  flag.markBackendUpdateInFlight(false);
  await lease;
  expect(flag.backendUpdateGeneration()).toBe(4);
});
