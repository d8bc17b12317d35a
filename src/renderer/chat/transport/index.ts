export type { RedirectOutcome } from '../../../shared/chat/legacy-road.ts';
export { wordsOfStep } from './approval.ts';
export { isAsking as legacyAsks } from './legacy/requests.ts';
export { createLegacyRoad, type LegacyRoad } from './legacy/road.ts';
export { useChatIPC } from './legacy/use-chat-ipc.ts';
export { type AgentStatus, agentStatusProgressText, isCompactionStatus } from './payloads/status.ts';
export type { ChatUsage } from './payloads/usage.ts';
export { dashboardChatEnabledForConnection } from './preference.ts';
export { LOOK_AFTER_MS } from './reconnect.ts';
export { createTranscript, type Transcript, useTranscript } from './transcript.ts';
export type {
  AnswerOutcome,
  ApprovalRequest,
  AskedSecret,
  DashboardChatTransport,
  DashboardTransportView,
  SlashOutcome,
  Stop,
} from './types.ts';
export { useDashboardChatTransport } from './use-dashboard-chat-transport.ts';
