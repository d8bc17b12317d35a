import { join } from 'node:path';
import { currentRootOwner } from '../accounts/index.ts';
import { enginePaths } from '../engine-files/index.ts';
import { createCustomerToken } from './customer-token.ts';
import { type RelayEnv, rawRelayEnv } from './endpoints.ts';
import { createInjectedKeys } from './injected-keys.ts';
import { createRelayFlag } from './relay-flag.ts';

/** What this process knows of the managed relay. */
export const { relayFlagIsOff, refreshRelayFlag } = createRelayFlag(() =>
  join(enginePaths.OSTREL_HOME, 'relay-flag.json'),
);

export const {
  runtimeTokenAllowedInCurrentRoot,
  setCustomerToken,
  getCustomerToken,
  clearCustomerToken,
  relayAccountHandle,
} = createCustomerToken(currentRootOwner);

export const {
  relayInjectionNeedsRestart,
  recordGatewayRelayInjection,
  clearGatewayRelayInjection,
  hasGatewayRelayInjection,
  gatewayRelayInjection,
  gatewayNeedsRelayRestart,
} = createInjectedKeys({ relayFlagIsOff, relayAccountHandle });

/** The relay's addresses while it is switched on. */
export function relayEnv(profile?: string): RelayEnv | null {
  return relayFlagIsOff() ? null : rawRelayEnv(profile);
}
