import type { InvitationStatus, MemberStatus, OrgRole } from '../../src/shared/organizations/records.ts';

interface Organization {
  id: string;
  name: string;
  /** What is left to spend. */
  microYuan: number;
  closed?: boolean;
}

export interface Member {
  id: string;
  orgId: string;
  accountId: string;
  role: OrgRole;
  status: MemberStatus;
  canUse: boolean;
  joinedAt: number;
}

/** Goes to a number, which may have no account yet. */
export interface Invitation {
  id: string;
  orgId: string;
  phone: string;
  role: OrgRole;
  canUse: boolean;
  status: InvitationStatus;
  expiresAt: number;
}

export interface OrgRecords {
  orgs: Organization[];
  members: Member[];
  invitations: Invitation[];
  /** The member of each token that an organisation pays for. */
  orgTokens: Record<string, string>;
  /** Who asked for which model at an organisation's cost. */
  orgUsage: { orgId: string; accountId: string; model: string }[];
}

export const noOrganizations = (): OrgRecords => ({
  orgs: [],
  members: [],
  invitations: [],
  orgTokens: {},
  orgUsage: [],
});

/** This number finds an invitation waiting, for whoever tries the application by hand. */
export const INVITED_PHONE = '13900000000';

const WEEK_MS = 7 * 24 * 3_600_000;

/** Founds an organisation with ¥100, and invites the number to it. */
export function invite(records: OrgRecords, phone: string, name: string, more: Partial<Invitation> = {}) {
  const org: Organization = { id: String(records.orgs.length + 501), name, microYuan: 100_000_000 };
  const invitation: Invitation = {
    id: String(records.invitations.length + 7001),
    orgId: org.id,
    phone,
    role: 'member',
    canUse: true,
    status: 'pending',
    expiresAt: Date.now() + WEEK_MS,
    ...more,
  };
  records.orgs.push(org);
  records.invitations.push(invitation);
  return { org, invitation };
}

export const orgOf = (records: OrgRecords, { orgId }: { orgId: string }) => records.orgs.find(({ id }) => id === orgId);

/** All that keeps a member from working at the organisation's cost. */
export function reasonsAgainst(records: OrgRecords, member: Member | undefined): string[] {
  if (!member) return ['membership-left'];
  return [
    orgOf(records, member)?.closed && 'org-closed',
    member.status !== 'active' && `membership-${member.status}`,
    !member.canUse && 'no-usage-grant',
  ].filter((reason) => typeof reason === 'string');
}
