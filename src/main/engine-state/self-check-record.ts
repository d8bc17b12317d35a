import { type BackendSelfCheck, CORE_DIAGNOSTIC_PREFIX, type CoreDiagnostic } from '../../shared/engine/diagnostics.ts';
import type { RootLease } from '../roots/index.ts';

const UNKNOWN: BackendSelfCheck = { state: 'unknown', issues: [], startup: 'unknown' };

/** What the application knows of the engine's health; everybody who learns something writes it here. */
export function createSelfCheckRecord() {
  let record = UNKNOWN;
  const listeners = new Set<(record: BackendSelfCheck) => void>();

  function publish(next: BackendSelfCheck): void {
    record = next;
    for (const listener of [...listeners]) {
      try {
        listener(next);
      } catch {
        // The others still want to hear it.
      }
    }
  }

  return {
    getBackendSelfCheck: () => record,

    onBackendSelfCheck(listener: (record: BackendSelfCheck) => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },

    /** Does nothing once the lease has lapsed: the news would be of another data root. */
    setBackendSelfCheck(lease: RootLease, patch: Partial<BackendSelfCheck>): void {
      if (lease()) publish({ ...record, ...patch });
    },

    forgetSelfCheck: () => publish(UNKNOWN),
  };
}

/** As a warning, so that it reaches `desktop.log`. */
export function logCoreDiagnostic(diagnostic: CoreDiagnostic): void {
  console.warn(CORE_DIAGNOSTIC_PREFIX + JSON.stringify(diagnostic));
}
