/*
 * Answers three reads straight from the shared records, without a sign-in; the catalog goes out
 * unwrapped.
 */
import type { Routes } from '../route.ts';

export const configRoutes: Routes = {
  'GET /catalog': ({ records }) => ({ body: records.catalog }),
  'GET /config/login-policy': ({ records }) => ({ body: { policy: records.loginPolicy } }),
  'GET /config/relay-flag': ({ records }) => ({ body: { relay: records.relay } }),
};
