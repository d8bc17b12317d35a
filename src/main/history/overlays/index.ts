import type { Store } from '../store.ts';
import { deleteSessionContinuation } from './continuation.ts';
import { deleteSessionLocalErrors } from './local-errors.ts';

export { persistSessionContinuation } from './continuation.ts';
export { deleteProfileSessionBackgroundExchanges, persistSessionBackgroundExchange } from './exchanges.ts';
export { persistSessionLocalError } from './local-errors.ts';
export { loadSessionOverlays, mergeSessionOverlays, type SessionOverlays } from './session-overlays.ts';
export { deleteSessionBackgroundExchangesForSession } from './sidecar.ts';
export { loadProfileSessionBackgroundTaskIds } from './task-ids.ts';
export { getProfileSessionBackgroundTaskState, persistSessionBackgroundTaskOwnership } from './task-ownership.ts';

export function deleteSessionContinuationForSession(db: Store, sessionId: string): void {
  deleteSessionContinuation(db, sessionId);
  deleteSessionLocalErrors(db, sessionId);
}
