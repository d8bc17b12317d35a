/*
 * Gives `createOrgApi` hand-made replies and checks which of them its readers let through. The
 * table calls an operation on a service that answers 200 with the row's data, and expects either
 * success or `invalid-response`. The last test covers the other direction: a bad id must be
 * refused before any request is made.
 */
import { expect, test, vi } from 'vitest';
import { createOrgApi, type OrgApi } from './api.ts';

/**
 * Written just as `toJSON` writes it, milliseconds included, because the time check compares the
 * two texts.
 */
const TIME = '2027-01-02T03:04:05.000Z';
const terms = { orgId: '5', role: 'member', canUse: true };
const org = { ...terms, name: 'Acme', status: 'active', membershipId: '9', access: { ok: true, reasons: [] } };
const invitation = { ...terms, invitationId: '7', orgName: '', expiresAt: TIME, status: 'pending', expired: false };
const accepted = { ...invitation, status: 'accepted' };
const unsuspended = { suspendReason: null, suspendedAt: null, suspendedBy: null };
/**
 * Takes `orgId` '5' from `terms`, the same as in `accepted`; the row "a member elsewhere" breaks
 * just this link. The surplus fields that come with `org` do no harm, as the readers check only
 * the fields they know.
 */
const member = { ...org, ...unsuspended, id: '9', accountId: '1', joinedAt: TIME, updatedAt: TIME, version: 1 };

// A row holds the operation, what is special about the data, whether it is accepted, and the data.
// Refused rows are sound but for one point, so that no other check can be what refuses them.
test.each<[keyof OrgApi, string, boolean, Record<string, unknown>]>([
  ['listMyOrgs', 'sound rows', true, { orgs: [org] }],
  [
    'listMyOrgs',
    'access in spite of a reason',
    false,
    { orgs: [org, { ...org, access: { ok: true, reasons: ['x'] } }] },
  ],
  ['listMyOrgs', 'an id that is a path', false, { orgs: [{ ...org, orgId: '../5' }] }],
  ['listMyInvitations', 'an empty name', true, { invitations: [invitation] }],
  [
    'listMyInvitations',
    'no milliseconds',
    false,
    { invitations: [{ ...invitation, expiresAt: '2027-01-02T03:04:05Z' }] },
  ],
  [
    'listMyInvitations',
    '30 February',
    false,
    { invitations: [{ ...invitation, expiresAt: '2027-02-30T00:00:00.000Z' }] },
  ],
  ['getMyInvitation', 'pending', true, { invitation, membership: null }],
  ['getMyInvitation', 'no word of the membership', false, { invitation }],
  [
    'getMyInvitation',
    'another invitation',
    false,
    { invitation: { ...invitation, invitationId: '8' }, membership: null },
  ],
  ['getMyInvitation', 'accepted', true, { invitation: accepted, membership: member }],
  ['getMyInvitation', 'a member elsewhere', false, { invitation: accepted, membership: { ...member, orgId: '6' } }],
  ['acceptInvitation', 'a member', true, { membership: member, replay: false }],
  ['acceptInvitation', 'a text for a number', false, { membership: { ...member, suspendedBy: '3' }, replay: false }],
  ['declineInvitation', 'declined', true, { invitation: { ...invitation, id: '7', status: 'declined' } }],
  ['declineInvitation', 'the id under its other name', false, { invitation: { ...invitation, status: 'declined' } }],
  ['declineInvitation', 'still pending', false, { invitation: { ...invitation, id: '7' } }],
])('%s: %s', async (operation, _, ok, data) => {
  // The invitation operations ask for '7', the id in the fixtures; the two lists take no id and
  // ignore it.
  const reply = await createOrgApi(async () => ({ status: 200, data }))[operation]('7');
  expect(reply).toMatchObject(ok ? { ok } : { ok, error: 'invalid-response' });
});

// The number 5 fails by its type, as ids are texts. 2 ** 53 is one more than the largest safe
// integer.
test.each(['0', '01', '-1', '1.5', 5, '7/decline', String(2 ** 53)])('%j is no id, and is not sent', async (id) => {
  const call = vi.fn();
  expect(await createOrgApi(call).acceptInvitation(id)).toEqual({ ok: false, error: 'invalid-input' });
  expect(call).not.toHaveBeenCalled();
});
