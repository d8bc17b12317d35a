/*
 * Gives out the light helpers directly, while the page itself is imported dynamically through
 * `fetched`.
 */
import { fetched } from '../fetched.tsx';

export { startGateway } from './start-gateway.ts';
export { platformName, type Translate } from './words.ts';

export const GatewayPage = fetched(async () => (await import('./gateway-page.tsx')).GatewayPage);
