export { createDashboards, type Dashboards } from './dashboards.ts';
export { createDashboardHandlers } from './handlers.ts';
export type { DashboardStopScope } from './stop.ts';
