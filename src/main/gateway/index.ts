import { createRuntimeTransitions } from './transition.ts';

export const {
  beginProfileRuntimeTransition,
  isProfileRuntimeTransitioning,
  ownsProfileRuntimeTransition,
  runtimeTransitionLeaseMatchesProfile,
  assertProfileRuntimeStartAllowed,
} = createRuntimeTransitions();

export { MODEL_ENVIRONMENT_TRANSITIONING, type RuntimeTransitionLease } from './transition.ts';
