import type { Routes } from '../route.ts';
import { authRoutes } from './auth.ts';
import { billingRoutes } from './billing.ts';
import { configRoutes } from './config.ts';

export const routes: Routes = {
  ...authRoutes,
  ...billingRoutes,
  ...configRoutes,
};
