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
