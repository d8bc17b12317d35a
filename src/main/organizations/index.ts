/**
 * The account's organisations and invitations, and the choice of as whom one works.
 *
 * - An organisation's relay token is never read from the cache.
 * - Only an engine that declares the payment policy gets a prompt.
 * - A reply with one wrong field is refused whole.
 * - An answer to an invitation is sent once, and then only looked up.
 */
import type { accountsChannels } from '../../bridge/channels/accounts.ts';
import type { Served } from '../../bridge/index.ts';
import { orgCall } from '../cloud/index.ts';
import { createOrgApi } from './api.ts';
import { openEnterpriseCenter } from './enterprise-center.ts';
import { finishIdentityPick, identityPickStatus } from './identity-pick.ts';
import { admitSwitch, type SwitchParts } from './switch.ts';

interface OrganizationParts extends Omit<SwitchParts, 'listMyOrgs'> {
  openAddress(address: string): Promise<unknown>;
  packaged: boolean;
}

export function createOrganizationHandlers(parts: OrganizationParts): Served<typeof accountsChannels> {
  const api = createOrgApi(orgCall);
  return {
    everywhere: {
      'org:list': api.listMyOrgs,
      'org:invitations': api.listMyInvitations,
      'org:invitation': api.getMyInvitation,
      'org:accept-invitation': api.acceptInvitation,
      'org:decline-invitation': api.declineInvitation,
      'org:switch': (request) => admitSwitch({ ...parts, listMyOrgs: api.listMyOrgs }, request),
      'org:identity-pick-status': identityPickStatus,
      'org:identity-pick-done': finishIdentityPick,
      'org:open-enterprise-center': () => openEnterpriseCenter(parts.openAddress, !parts.packaged),
    },
  };
}
