import { lazy } from 'react';

export { startGateway } from './start-gateway.ts';

export const GatewayPage = lazy(async () => ({ default: (await import('./gateway-page.tsx')).GatewayPage }));
