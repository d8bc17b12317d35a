/** What everybody asks about the engine: where it runs, whether it is being replaced or switched, whether it is sound. */
import { createSelfCheckRecord } from './self-check-record.ts';
import { createRuntimeTransitions } from './transition.ts';
import { createUpdateFlag } from './update-flag.ts';

/**
 * The whole object is exported beside its functions, since acquireBackendVerificationLease is
 * reachable only through it. The functions close over their state and don't use "this", so taking
 * them out is harmless.
 */
export const updateFlag = createUpdateFlag();
export const { markBackendUpdateInFlight, isBackendUpdateInFlight, backendUpdateGeneration } = updateFlag;

/**
 * Likewise, forgetSelfCheck is reachable only through the record.
 */
export const selfCheckRecord = createSelfCheckRecord();
export const { getBackendSelfCheck, onBackendSelfCheck, setBackendSelfCheck } = selfCheckRecord;

/**
 * One set of leases for all importers: a lease is recognised by identity, so one from another set
 * would not be accepted here.
 */
export const {
  beginProfileRuntimeTransition,
  isProfileRuntimeTransitioning,
  whenProfileRuntimeSettled,
  ownsProfileRuntimeTransition,
  assertProfileRuntimeStartAllowed,
} = createRuntimeTransitions();

export { enginePlace, isRemoteMode, isRemoteOnlyMode } from './connection-mode.ts';
export { redactInstallerText, removeControlSequences } from './redaction.ts';
export { logCoreDiagnostic } from './self-check-record.ts';
export { MODEL_ENVIRONMENT_TRANSITIONING, type RuntimeTransitionLease } from './transition.ts';
/**
 * Each call gives separate state, which the shared instances above don't see.
 */
export { createSelfCheckRecord, createUpdateFlag };
