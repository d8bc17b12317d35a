/*
 * Merges the route tables into one. An equal key in a later spread wins, and key order is matching
 * order.
 */
import type { Routes } from '../route.ts';
import { authRoutes } from './auth.ts';
import { billingRoutes } from './billing.ts';
import { configRoutes } from './config.ts';
import { organizationRoutes } from './organizations.ts';
import { relayRoutes } from './relay.ts';

export const routes: Routes = {
  ...authRoutes,
  ...billingRoutes,
  ...relayRoutes,
  ...organizationRoutes,
  ...configRoutes,
};
