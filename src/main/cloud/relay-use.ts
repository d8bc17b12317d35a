import { loadSession } from '../accounts/index.ts';
import { getConnectionConfig } from '../engine-files/index.ts';
import { managedLoginRequired } from './login-required.ts';
import { getRelayToken, givenRelayTokenOf, knowsGivenRelayToken } from './relay.ts';
import { RELAY_TOKEN_PLACEHOLDER } from './relay-token.ts';
import { managedRelayEnv, modelRouteUsesManagedRelay, routeIsManagedRelayElseFalse } from './route-decision.ts';

/** Whether chat on the profile's gateway is paid through the relay. */
export function gatewayRelayBillingActive(profile?: string): boolean {
  const paying = (token: string | null | undefined) => !!token && token !== RELAY_TOKEN_PLACEHOLDER;
  if (knowsGivenRelayToken(profile)) {
    return paying(givenRelayTokenOf(profile)) && modelRouteUsesManagedRelay(profile);
  }
  return managedRelayEnv(profile) !== null && routeIsManagedRelayElseFalse(profile) && paying(getRelayToken());
}

/** Whether the page should ask for a login before it chats. */
export function relayManagedLoginRequired(): boolean {
  if (getConnectionConfig().mode !== 'local') return false;
  return managedLoginRequired() || (managedRelayEnv() !== null && !loadSession());
}

/** False only for a chat that the relay would carry for nobody. */
export function mayUseManagedCloudChat(chat: {
  usesLocalBackend: boolean;
  relayActive: boolean;
  hasSession: boolean;
}): boolean {
  return chat.hasSession || !chat.relayActive || !chat.usesLocalBackend;
}
