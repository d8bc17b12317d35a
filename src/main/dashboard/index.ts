/**
 * The engine's servers that the window chats with, and the private ones for the main process's own questions.
 *
 * - They end with Quorvel, whatever ends it.
 * - One at work isn't ended for a chat that needs another key: that chat waits, and says so (`route-needs.ts`).
 * - From the last question to a server until its end no message is let through (`closed-door.ts`).
 */
export { createDashboards, type Dashboards } from './dashboards.ts';
export { createDashboardHandlers } from './handlers.ts';
export { endRootWork, hasRootWork, markRootWork, markServer } from './leftover.ts';
export { type PrivateServerClient, waitForEngineEvent } from './private/client.ts';
export { profileCommandEnv } from './private/environment.ts';
export { type AcceptedSocket, dashboardWsUrl, probeDashboardWebSocket, WINDOW_EXTENSIONS } from './requests.ts';
