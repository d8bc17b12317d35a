/*
 * Runs a decision table for the sign-in gate: each row overrides some fields of one signed-out,
 * first-time input on a local backend and states the `show` and `required` that must follow.
 */
import { expect, test } from 'vitest';
import { type CloudLoginGateInput, decideCloudLoginGate } from './login-gate.ts';

const stranger: CloudLoginGateInput = {
  rootLocked: false,
  usesLocalBackend: true,
  authAvailable: true,
  relayActive: false,
  hasSession: false,
  policy: 'skip-once',
  seen: false,
};

// Several rows set more than one condition, so they also fix which rule wins.
test.each<[string, Partial<CloudLoginGateInput>, boolean, boolean]>([
  ['the first start', {}, true, false],
  ['after a skip', { seen: true }, false, false],
  ['after a skip, policy "always"', { seen: true, policy: 'always' }, true, false],
  ['policy "off"', { policy: 'off' }, false, false],
  ['policy "off", but the relay needs a login', { policy: 'off', relayActive: true }, true, true],
  ['the relay has its login', { relayActive: true, hasSession: true }, false, true],
  ['a remote engine', { usesLocalBackend: false, relayActive: true }, false, false],
  ['no service', { authAvailable: false, relayActive: true }, false, false],
  ['a locked root, whatever else', { rootLocked: true, usesLocalBackend: false, authAvailable: false }, true, true],
])('the gate: %s', (_, given, show, required) => {
  // Compares the two flags; the `policy` in the decision isn't checked here.
  expect(decideCloudLoginGate({ ...stranger, ...given })).toMatchObject({ show, required });
});
