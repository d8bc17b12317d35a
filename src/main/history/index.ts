/**
 * The engine's conversations as the window lists, reads, searches and deletes them.
 *
 * - The store is shared with a running engine: write through `whenStoreIsFree`, in a few milliseconds.
 * - A deletion only makes a conversation vanish; `deletion/eraser.ts` takes it off the disk in slices, also later.
 * - A file that was made for messages goes with the last one that names it, never by its age alone.
 * - What a row means is decided here, also for an engine elsewhere. `sql/` must run on SQLite 3.22.
 */

export { LISTED_SESSION_COLUMNS } from './columns.ts';
export { partsOfConversation } from './conversation.ts';
export { createDeletionConfirmations, type DeletionPlan } from './deletion/confirmations.ts';
export { clearStagedAttachments, erasePastedWith } from './deletion/index.ts';
export {
  assertSessionDeletionScope,
  describeSessionDeletion,
  normalizeDeletionIds,
  type SessionDeletionRow,
} from './deletion/plan.ts';
export {
  clearDeletedHttpSessionContextFolders,
  forgetBegunHere,
  lockSessionContextFolders,
  noteBegunHere,
  readBegunHere,
  readHttpSessionContextFolders,
  readSshSessionContextFolders,
  type SessionFolderScope,
} from './folders/index.ts';
export { httpSessionFolderScope, sshSessionFolderScope } from './folders/target-scope.ts';
export { createHistoryHandlers } from './handlers.ts';
export { createImageRoom, persistPromptImageAttachments } from './images/index.ts';
export { extractLeadingVisionImageFallback, stripTrailingImagePlaceholders } from './images/vision-fallback.ts';
export { CONTENT_JSON_PREFIX, imageAttachments } from './messages/content.ts';
export { remoteHistoryContentSource, sshHistoryContentSource } from './messages/content-source.ts';
export { expandRowsToHistory, type ToolContentPreview } from './messages/expand.ts';
export { hasFinishedHistoryMarker } from './messages/finished.ts';
export { decodeContent, getSessionMessageContentPage } from './messages/index.ts';
export type { StoredMessageRow } from './messages/row.ts';
export { LONGEST_TURN, MESSAGE_BYTES, overlaysWithin, SLICE_BYTES } from './messages/slice.ts';
export { forgetFarSessions, loadProfileSessionBackgroundTaskIds, namesAfterTypedWords } from './overlays/index.ts';
export { applySessionLocalOverlays } from './overlays/session-overlays.ts';
export { createOwnTables } from './own-store.ts';
export { claimSessionForDesktop } from './sessions/claim.ts';
export { wholeCount } from './sessions/list.ts';
export { shownText } from './sessions/shown-text.ts';
export { excerpt, highlightSessionMatch } from './sessions/snippet.ts';
export { sessionOrigin } from './sessions/stored-sessions.ts';
export { generateTitle } from './sessions/title.ts';
export { settleHistory } from './settle.ts';
export * as historySql from './sql/index.ts';
export { closeDbConnection, EMERGENCY_COPIES, findRuinedStore, getDbConnection } from './store.ts';
export { keepInStore } from './when-free.ts';
