/** The chat: its tabs, and a page for each. The window around it owns profile, connection and navigation. */

export { taskFailure } from './failures/index.ts';
export { folderFault, RemoteFolderPicker } from './folder/index.ts';
export { noteEngine } from './outbox/index.ts';
export { loadingSessionIds, type Mark, sessionMarks } from './runs/index.ts';
export { type WorkScenarioRequest, WorkScenariosSession } from './scenarios/index.ts';
export {
  ChatNews,
  ChatPane,
  ChatTabBar,
  createChatTabs,
  type HistoryConnection,
  MARK_WORDS,
  MarkSign,
  RestoreBanner,
  useChatTabs,
} from './tabs/index.ts';
export { AgentMarkdown } from './transcript/index.ts';
