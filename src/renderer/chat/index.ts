/** The chat: its tabs, and a page for each. The window around it owns profile, connection and navigation. */

export { loadingSessionIds } from './runs/index.ts';
export { type WorkScenarioRequest, WorkScenariosSession } from './scenarios/index.ts';
export {
  ChatPane,
  ChatTabBar,
  createChatTabs,
  type HistoryConnection,
  RestoreBanner,
  useChatTabs,
} from './tabs/index.ts';
export { AgentMarkdown } from './transcript/index.ts';
