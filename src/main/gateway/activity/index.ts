export { readApiGatewayActivity } from './api-gateway.ts';
export { readDashboardActivity } from './dashboard.ts';
export { type DesktopServeConnection, readDesktopServeActivity } from './desktop-serve.ts';
