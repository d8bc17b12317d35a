/**
 * A chat's rows, and how those that were streamed and those of the store become one (`merge/`).
 *
 * - They are written through the chat's transcript only (`transport/transcript.ts`).
 * - The store is read into them only while the engine is quiet, or the same would be told twice.
 * - Commands, side questions and calls are asides: they stand below the running turn, and belong to none.
 */
export type { ChatAttachment } from '../../../shared/chat/attachment.ts';
export {
  type ActiveTurnRef,
  activateTurn,
  type BubbleMessage,
  type ChatMessage,
  type ChatTurn,
  type ClarifyMessage,
  type CorrectionStatus,
  captionOf,
  createTurn,
  type GoalStatusMessage,
  type ImageCountRecovery,
  isAssistantError,
  isBubbleMessage,
  isSaidAs,
  isSaidIntoTurn,
  type NoticeMessage,
  type ReasoningMessage,
  type ToolCallMessage,
  type ToolResultMessage,
} from '../../conversation/index.ts';
export { dbItemsToChatMessages, historyIdOf } from './from-history.ts';
export { insertRow, mayHold } from './marks.ts';
export { withoutCarriedOver } from './merge/carried-over.ts';
export { withoutOvertakenDoubts } from './merge/endings.ts';
export { reconcileAfterDbRefresh } from './merge/reconcile.ts';
export { asideRow, endOfTurnRows, isAside, withAsidesRead } from './place.ts';
export { questionRow } from './questions.ts';
export { allocateToolRowId, insertAt, putToolResult, toolEventArgs } from './tools.ts';
export {
  closeToolObservations,
  isEndUnknown,
  isFromModel,
  markActiveTurnInterrupted,
  markUnanswered,
  withActiveAssistant,
  withoutNoReply,
} from './turn-end.ts';
