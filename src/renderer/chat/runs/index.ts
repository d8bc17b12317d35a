export {
  type BatchCloseMode,
  batchCloseTargets,
  type FinishedHistory,
  nextRunAfterClose,
  type TabCloseDecision,
  type TabCloseWork,
  tabCloseDecision,
} from './closing.ts';
export { type Mark, markOf, mostUrgent, sessionMarks } from './marks.ts';
export { mountedChatRuns, reconcileRecentRunIds } from './mounting.ts';
export {
  type ChatRun,
  ChatRunActivity,
  type EngineName,
  isSameEngine,
  isScratchRun,
  loadingSessionIds,
  mintRun,
  patchRun,
  remountHistory,
  type StoredRows,
} from './run.ts';
export { tabTitle } from './tab-title.ts';
export { openSessionRunTransition, selectProfileRunTransition } from './transitions.ts';
