export { createHistoryHandlers } from './handlers.ts';
export { persistPromptImageAttachments } from './images/index.ts';
export { settleHistory } from './settle.ts';
export { closeDbConnection, getDbConnection } from './store.ts';
