/** The chat: its tabs, and a page for each. The window around it owns profile, connection and navigation. */

export type { ComposerHandle } from './composer/index.ts';
export type { DraftBinding } from './drafts/index.ts';
export {
  type BubbleMessage,
  type ChatMessage,
  type ChatTurn,
  type CorrectionStatus,
  type Corrector,
  createTurn,
  type ToolCallMessage,
  type VoiceReceipt,
} from './rows/index.ts';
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
export type { VoiceHistoryWriter } from './transport/index.ts';
