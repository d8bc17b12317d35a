export type { ChatAttachment } from '../../../shared/chat/attachment.ts';
export * from '../../conversation/index.ts';
export { dbItemsToChatMessages } from './from-history.ts';
export { reconcileAfterDbRefresh } from './merge/reconcile.ts';
export { asideRow, endOfTurnRows, isAside } from './place.ts';
export { QUESTION_TOOL, questionRow } from './questions.ts';
export { allocateToolRowId, insertAt, toolEventArgs, upsertToolResultAfterCall } from './tools.ts';
export {
  activeTurnInsertIndex,
  closeToolObservations,
  findActiveAssistantIndex,
  findActiveUserIndex,
  markActiveTurnInterrupted,
  withActiveAssistant,
} from './turn-end.ts';
