/** What a conversation consists of: its rows and its turns. The chat shows and runs them, and voice adds to them. */
export {
  type BubbleMessage,
  type ChatMessage,
  type ClarifyMessage,
  captionOf,
  type GoalStatusMessage,
  type ImageCountRecovery,
  isAssistantError,
  isAssistantTerminalLocal,
  isBubbleMessage,
  type NoticeMessage,
  type PassingError,
  type ReasoningMessage,
  type StoredFiles,
  type ToolCallMessage,
  type ToolResultMessage,
} from './message.ts';
export {
  type ActiveTurnRef,
  activateTurn,
  type ChatTurn,
  type CorrectionStatus,
  type Corrector,
  createTurn,
  isSaidAs,
  isSaidIntoTurn,
  type VoiceReceipt,
} from './turn.ts';
