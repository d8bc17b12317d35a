/*
 * Walks one set of leases through a refused second claim, a guarded start and a late release.
 */
import { expect, test } from 'vitest';
import { createRuntimeTransitions } from './transition.ts';

test('of two changes for one profile, one gets the lease and the other is told at once', () => {
  const transitions = createRuntimeTransitions();
  const first = transitions.beginProfileRuntimeTransition('work');
  expect(first).not.toBeNull();
  expect(transitions.beginProfileRuntimeTransition('work')).toBeNull();
  // Without a name the profile shares its key with "default", so the next claim is refused, while
  // "work" doesn't stand in the way.
  expect(transitions.beginProfileRuntimeTransition()).not.toBeNull();
  expect(transitions.beginProfileRuntimeTransition('default')).toBeNull();

  expect(() => transitions.assertProfileRuntimeStartAllowed('work', first)).not.toThrow();
  expect(() => transitions.assertProfileRuntimeStartAllowed('work')).toThrow('model-environment-transitioning');

  first?.release();
  const second = transitions.beginProfileRuntimeTransition('work');
  // A repeated release by the former holder must not free the profile that the second lease now
  // holds.
  first?.release();
  expect(transitions.ownsProfileRuntimeTransition(second, 'work')).toBe(true);
  expect(transitions.ownsProfileRuntimeTransition(first, 'work')).toBe(false);
});
