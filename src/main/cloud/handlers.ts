import type { accountsChannels } from '../../bridge/channels/accounts.ts';
import type { Handlers } from '../../bridge/index.ts';
import { getActiveProfileNameSync } from '../profile-paths/index.ts';
import { currentOrgRuntimeContext } from './org-policy.ts';
import { gatewayRelayBillingActive, relayManagedLoginRequired } from './relay-use.ts';

export const relayHandlers: Handlers<typeof accountsChannels> = {
  'relay-managed-login-required': relayManagedLoginRequired,
  'relay-billing-active': () => {
    try {
      // The page warns of the person's own balance by it, which doesn't count where an organisation pays.
      return !currentOrgRuntimeContext() && gatewayRelayBillingActive(getActiveProfileNameSync());
    } catch {
      // The page only words failures by it, so "unknown" is "no".
      return false;
    }
  },
};
