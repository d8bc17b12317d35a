/**
 * The way of one chat tab to its engine's dashboard server, and what comes back on it.
 *
 * - The session's model is proved before each prompt; below level 6 by the engine's list (`route/older-engine.ts`).
 * - A conversation that its engine has lost refuses one message. The next one makes it anew, with what is shown. Where all
 *   answers so far have failed, and their outcome is known, it begins anew at once.
 * - The look each minute at an engine elsewhere never resumes its chat: that would take it from another Quorvel.
 */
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
