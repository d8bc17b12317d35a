export { createDashboards, type Dashboards } from './dashboards.ts';
export { createDashboardHandlers } from './handlers.ts';
export { endRootWork, hasRootWork, markRootWork, markServer } from './leftover.ts';
export { type PrivateServerClient, waitForEngineEvent } from './private/client.ts';
export { profileCommandEnv } from './private/environment.ts';
export { type AcceptedSocket, dashboardWsUrl, probeDashboardWebSocket, WINDOW_EXTENSIONS } from './requests.ts';
