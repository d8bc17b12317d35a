/** What the main process tells the page of the account's organisations. Ids are decimal texts. */
import type { RootSwitchResult } from '../account.ts';

export const ORG_ROLES = ['owner', 'admin', 'member'] as const;
export const MEMBER_STATUSES = ['active', 'suspended', 'left'] as const;
export const INVITATION_STATUSES = ['pending', 'accepted', 'declined', 'revoked', 'expired'] as const;

export type OrgRole = (typeof ORG_ROLES)[number];
export type MemberStatus = (typeof MEMBER_STATUSES)[number];
export type InvitationStatus = (typeof INVITATION_STATUSES)[number];

export interface OrgMembership {
  orgId: string;
  name: string;
  role: OrgRole;
  status: MemberStatus;
  /** The member has been granted the use of models. */
  canUse: boolean;
  membershipId: string;
  /** Whether one may work for it now; `ok` exactly when there is no reason against it. */
  access: { ok: boolean; reasons: string[] };
}

export interface OrgInvitation {
  invitationId: string;
  orgId: string;
  orgName: string;
  role: OrgRole;
  canUse: boolean;
  expiresAt: string;
}

export interface OrgFailure {
  ok: false;
  error: string;
  reasons?: string[];
}

export type OrgApiResult<Success = unknown> = ({ ok: true } & Success) | OrgFailure;

export type WorkIdentityTarget = { target: 'personal' } | { target: 'org'; orgId: string };

/** With the ticket, the switch is the choice that follows a sign-in. */
export type OrgSwitchRequest = WorkIdentityTarget & { identityPickTicket?: string };

export type OrgSwitchReply = RootSwitchResult & { reasons?: string[] };

/** A ticket says that the choice is still to be made. */
export type IdentityPickStatus = OrgApiResult<{ ticket?: string }>;

export const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';
export const isTextList = (value: unknown): value is string[] => Array.isArray(value) && value.every(isText);

export const isDecimalId = (value: unknown): value is string =>
  typeof value === 'string' && /^[1-9]\d*$/.test(value) && Number.isSafeInteger(Number(value));
