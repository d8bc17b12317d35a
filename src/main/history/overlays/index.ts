/**
 * What the application knows of a conversation beside the engine's store.
 *
 * - Of a prompt that was made of the user's words, as a skill's command is, the engine stores the prompt alone.
 * - Those words come as `typed`, for showing and naming only: whoever compares messages takes the `content`.
 * - A stop is shown only where words and times leave no doubt which answer it ended.
 */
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
