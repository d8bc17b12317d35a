export { persistSessionContinuation, storedContinuations } from './continuation.ts';
export {
  deleteFromSidecar,
  deleteProfileSessionBackgroundExchanges,
  persistSessionBackgroundExchange,
} from './exchanges.ts';
export { persistSessionLocalError, withdrawSessionLocalErrors } from './local-errors.ts';
export type { SessionOverlays } from './session-overlays.ts';
export {
  deleteSessionOverlays,
  forgetFarSessions,
  loadSessionOverlays,
  mergeSessionOverlays,
} from './session-overlays.ts';
export { BACKGROUND_SIDECAR_FILE } from './sidecar.ts';
export { loadAnsweredBackgroundTaskIds, loadProfileSessionBackgroundTaskIds } from './task-ids.ts';
export { getProfileSessionBackgroundTaskState, persistSessionBackgroundTaskOwnership } from './task-ownership.ts';
export {
  handOnTypedWords,
  namesAfterTypedWords,
  persistTypedWords,
  persistTypedWordsWithoutStore,
  typedWords,
} from './typed-words.ts';
