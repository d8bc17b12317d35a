import { profileKey } from '../profile-paths/index.ts';

/** The refusal of a start while somebody else changes the profile's engine. */
export const MODEL_ENVIRONMENT_TRANSITIONING = 'model-environment-transitioning';

/** Whoever holds it is the only one to change, start or restart the engine processes of that profile. */
export interface RuntimeTransitionLease {
  /** May be called again; only the first call frees the profile. */
  release(): void;
}

/** The leases of engine changes: one a profile at a time, and no queue for it. */
export function createRuntimeTransitions() {
  const held = new Map<string, RuntimeTransitionLease>();
  const releases = new Map<string, Promise<void>>();

  /** Null when somebody else holds the profile. */
  function beginProfileRuntimeTransition(profile?: string | null): RuntimeTransitionLease | null {
    const key = profileKey(profile);
    if (held.has(key)) return null;
    const released = Promise.withResolvers<void>();
    const lease: RuntimeTransitionLease = {
      release: () => {
        if (held.get(key) === lease) held.delete(key);
        released.resolve();
      },
    };
    held.set(key, lease);
    releases.set(key, released.promise);
    return lease;
  }

  const isProfileRuntimeTransitioning = (profile?: string | null) => held.has(profileKey(profile));

  /** Resolves when the present holder has let go; another one may have taken the profile by then. */
  const whenProfileRuntimeSettled = async (profile?: string | null) => releases.get(profileKey(profile));

  /** True while this very lease holds the profile. */
  function ownsProfileRuntimeTransition(lease: RuntimeTransitionLease | null | undefined, profile?: string | null) {
    return !!lease && held.get(profileKey(profile)) === lease;
  }

  /** Asked by everything that starts an engine process. */
  function assertProfileRuntimeStartAllowed(profile?: string | null, lease?: RuntimeTransitionLease | null): void {
    if (isProfileRuntimeTransitioning(profile) && !ownsProfileRuntimeTransition(lease, profile)) {
      throw new Error(MODEL_ENVIRONMENT_TRANSITIONING);
    }
  }

  return {
    beginProfileRuntimeTransition,
    isProfileRuntimeTransitioning,
    whenProfileRuntimeSettled,
    ownsProfileRuntimeTransition,
    assertProfileRuntimeStartAllowed,
  };
}
