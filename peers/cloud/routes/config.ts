import type { Routes } from '../route.ts';

export const configRoutes: Routes = {
  'GET /config/login-policy': ({ records }) => ({ body: { policy: records.loginPolicy } }),
  'GET /config/relay-flag': ({ records }) => ({ body: { relay: records.relay } }),
};
