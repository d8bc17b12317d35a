/*
 * Answers for memberships and invitations, and lets an organisation pay for relay calls. An
 * invitation is found by the signed-in account's phone; accepting it adds a member, for whom a
 * runtime token can then be issued. The token leads back to that member when the relay asks for a
 * charge, and access is judged again before the price is taken. Everything works on the one
 * records object that the service hands in and saves after the route.
 */
import { randomUUID } from 'node:crypto';
import { type Invitation, type Member, orgOf, reasonsAgainst } from '../org-records.ts';
import type { Account, Records } from '../records.ts';
import { type Answer, type Routes, refuse, signedIn } from '../route.ts';

const iso = (time: number) => new Date(time).toISOString();
/**
 * The records can shift the clock, so that an expiry comes without waiting: with clockShiftMs at
 * 60000, an invitation that has 30 seconds left is expired already.
 */
const now = (records: Records) => Date.now() + records.clockShiftMs;

/**
 * Expiry is worked out at each reading and not stored, so the row itself stays 'pending'. An
 * accepted or declined invitation keeps its status however old it gets. The exact millisecond of
 * expiresAt already counts as expired.
 */
const statusOf = (records: Records, { status, expiresAt }: Invitation) =>
  status === 'pending' && expiresAt <= now(records) ? 'expired' : status;

const memberOf = (records: Records, { accountId }: Account, orgId: string | undefined) =>
  records.members.find((member) => member.accountId === accountId && member.orgId === orgId);

/**
 * Times are kept in milliseconds and go out as ISO text; updatedAt repeats the time of joining.
 */
const memberRecord = ({ joinedAt, ...member }: Member) => ({
  ...member,
  suspendReason: null,
  suspendedAt: null,
  suspendedBy: null,
  joinedAt: iso(joinedAt),
  updatedAt: iso(joinedAt),
  version: 1,
});

/**
 * The status is taken at the moment of the call, so a route that changes the invitation must do so
 * before it asks for the terms, as decline does.
 */
function terms(records: Records, invitation: Invitation) {
  const { orgId, role, canUse, expiresAt } = invitation;
  const status = statusOf(records, invitation);
  return { orgId, role, canUse, expiresAt: iso(expiresAt), status, expired: status === 'expired' };
}

const invitationRecord = (records: Records, invitation: Invitation) => ({
  invitationId: invitation.id,
  orgName: orgOf(records, invitation)?.name ?? '',
  ...terms(records, invitation),
});

/**
 * Runs the route only for an invitation to the account's own phone. The id of somebody else's
 * gives the same 404 as an unknown one.
 */
const invited = (route: (records: Records, invitation: Invitation, account: Account) => Answer) =>
  signedIn(({ records, account, params }) => {
    const invitation = records.invitations.find(({ id, phone }) => id === params.id && phone === account.phone);
    return invitation ? route(records, invitation, account) : refuse(404, 'invitation-not-found');
  });

export const organizationRoutes: Routes = {
  'GET /me/organizations': signedIn(({ records, account }) => {
    const own = records.members.filter(({ accountId }) => accountId === account.accountId);
    const orgs = own.map((member) => {
      const { id: membershipId, orgId, role, status, canUse } = member;
      const reasons = reasonsAgainst(records, member);
      const access = { ok: reasons.length === 0, reasons };
      return { orgId, name: orgOf(records, member)?.name, role, status, canUse, membershipId, access };
    });
    return { body: { orgs } };
  }),

  'GET /me/invitations': signedIn(({ records, account }) => {
    const open = records.invitations.filter(
      (row) => row.phone === account.phone && statusOf(records, row) === 'pending',
    );
    return { body: { invitations: open.map((invitation) => invitationRecord(records, invitation)) } };
  }),

  'GET /me/invitations/:id': invited((records, invitation, account) => {
    const member = invitation.status === 'accepted' && memberOf(records, account, invitation.orgId);
    const membership = member ? memberRecord(member) : null;
    return { body: { invitation: invitationRecord(records, invitation), membership } };
  }),

  'POST /me/invitations/:id/accept': invited((records, invitation, account) => {
    const { orgId, role, canUse } = invitation;
    // This comes before the test for 'pending', so that accepting twice returns the same
    // membership with replay true instead of a 409.
    const known = invitation.status === 'accepted' && memberOf(records, account, orgId);
    if (known) return { body: { membership: memberRecord(known), replay: true } };
    if (statusOf(records, invitation) !== 'pending') return refuse(409, 'invitation-not-pending');
    // With two members in the records the new id is "9003".
    const id = String(records.members.length + 9001);
    const { accountId } = account;
    const member: Member = { id, orgId, accountId, role, canUse, status: 'active', joinedAt: now(records) };
    records.members.push(member);
    invitation.status = 'accepted';
    return { body: { membership: memberRecord(member), replay: false } };
  }),

  'POST /me/invitations/:id/decline': invited((records, invitation) => {
    if (statusOf(records, invitation) !== 'pending') return refuse(409, 'invitation-not-pending');
    invitation.status = 'declined';
    return { body: { invitation: { id: invitation.id, ...terms(records, invitation) } } };
  }),

  'POST /orgs/:id/runtime-tokens': signedIn(({ records, account, params, body }) => {
    if (typeof body.installId !== 'string' || !body.installId) return refuse(400, 'invalid-input');
    const member = memberOf(records, account, params.id);
    const reasons = reasonsAgainst(records, member);
    if (!member || reasons.length > 0) return refuse(403, 'org-access-denied', { reasons });
    const token = `qv-org-rt1-${randomUUID()}`;
    // The token stands for the membership, not the account, so a charge finds both the
    // organisation and the person through it.
    records.orgTokens[token] = member.id;
    return { body: { token } };
  }),
};

const refuseForOrg = (status: number, code: string, reasons: string[] = []): Answer => ({
  status,
  body: { error: { code, reasons } },
});

/** Takes a call's price off the organisation, or says why it doesn't pay. Each call is judged anew. */
export function chargeOrganization(records: Records, token: string, model: string, microYuan: number): Answer {
  const member = records.members.find(({ id }) => id === records.orgTokens[token]);
  const org = member && orgOf(records, member);
  const reasons = reasonsAgainst(records, member);
  if (!org || reasons.length > 0) return refuseForOrg(403, 'org_access_denied', reasons);
  // The balance is compared with zero, not with the price: 1000 left still pays for a call of 1234
  // and becomes -234, and the call after that is refused.
  if (org.microYuan <= 0) return refuseForOrg(402, 'org_balance_exhausted');
  org.microYuan -= microYuan;
  records.orgUsage.push({ orgId: org.id, accountId: member.accountId, model });
  // Undefined means paid; the relay then lets the model answer.
  return undefined;
}
