export { persistSessionContinuation } from './continuation.ts';
export { deleteProfileSessionBackgroundExchanges, persistSessionBackgroundExchange } from './exchanges.ts';
export { persistSessionLocalError } from './local-errors.ts';
export { deleteSessionContinuationForSession, loadSessionOverlays, mergeSessionOverlays } from './session-overlays.ts';
export { deleteSessionBackgroundExchangesForSession } from './sidecar.ts';
export { loadProfileSessionBackgroundTaskIds } from './task-ids.ts';
export { getProfileSessionBackgroundTaskState, persistSessionBackgroundTaskOwnership } from './task-ownership.ts';
