/** Says whether the engine program is being replaced; meanwhile nothing else starts, verifies or signals it. */
export function createUpdateFlag() {
  let inFlight = false;
  let generation = 0;
  let cleared = Promise.withResolvers<void>();
  const readers = new Set<symbol>();

  /** Set around every install, repair and update. */
  function markBackendUpdateInFlight(value: boolean): void {
    if (value === inFlight) return;
    inFlight = value;
    generation += 1;
    if (value) return;
    cleared.resolve();
    cleared = Promise.withResolvers();
  }

  const isBackendUpdateInFlight = () => inFlight;

  /** Changes whenever a replacement begins or ends: who captured it learns that one happened meanwhile. */
  const backendUpdateGeneration = () => generation;

  /**
   * Waits until no replacement runs, then gives a verification's release. A replacement that begins meanwhile doesn't
   * wait for the release: whoever verifies asks the flag again.
   */
  async function acquireBackendVerificationLease(): Promise<() => void> {
    // Another replacement may have begun before this waiter ran.
    while (inFlight) await cleared.promise;
    const reader = Symbol();
    readers.add(reader);
    return () => void readers.delete(reader);
  }

  return {
    markBackendUpdateInFlight,
    isBackendUpdateInFlight,
    backendUpdateGeneration,
    acquireBackendVerificationLease,
  };
}
