import { lazy } from 'react';

export const GatewayPage = lazy(async () => ({ default: (await import('./gateway-page.tsx')).GatewayPage }));
