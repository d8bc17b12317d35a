export type { ChatAttachment } from '../../../shared/chat/attachment.ts';
export { dbItemsToChatMessages } from './from-history.ts';
export { reconcileAfterDbRefresh } from './merge/reconcile.ts';
export {
  type BubbleMessage,
  type ChatMessage,
  type ClarifyMessage,
  captionOf,
  type GoalStatusMessage,
  type ImageCountRecovery,
  isAssistantError,
  isAssistantInterrupted,
  isAssistantTerminalLocal,
  isBubbleMessage,
  lastAgentBubble,
  type NoticeMessage,
  type ReasoningMessage,
  type ToolCallMessage,
  type ToolResultMessage,
} from './message.ts';
export { asideRow, endOfTurnRows, isAside } from './place.ts';
export { QUESTION_TOOL, questionRow } from './questions.ts';
export { allocateToolRowId, insertAt, toolEventArgs, upsertToolResultAfterCall } from './tools.ts';
export {
  type ActiveTurnRef,
  activateTurn,
  type ChatTurn,
  type CorrectionStatus,
  type Corrector,
  createTurn,
  type VoiceReceipt,
} from './turn.ts';
export {
  activeTurnInsertIndex,
  closeToolObservations,
  findActiveAssistantIndex,
  findActiveUserIndex,
  markActiveTurnInterrupted,
  withActiveAssistant,
} from './turn-end.ts';
