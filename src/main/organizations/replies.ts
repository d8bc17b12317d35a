/** The forms of the service's replies. One wrong field refuses the whole reply. */
import {
  INVITATION_STATUSES,
  type InvitationStatus,
  isDecimalId,
  isText,
  isTextList,
  MEMBER_STATUSES,
  ORG_ROLES,
  type OrgInvitation,
  type OrgMembership,
} from '../../shared/organizations/records.ts';
import { isRecord } from '../../shared/record.ts';

type Check = (value: unknown) => boolean;
type Data = Record<string, unknown>;

/**
 * A field that is absent reaches its check as undefined. Fields not named in `fields` are let
 * through unseen.
 */
const fits = (value: unknown, fields: Record<string, Check>): value is Data =>
  isRecord(value) && Object.entries(fields).every(([name, check]) => check(value[name]));

/**
 * Compares strictly, so `oneOf(id)` also pins a field to the one value that was asked for.
 */
const oneOf =
  (...allowed: unknown[]): Check =>
  (value) =>
    allowed.includes(value);
/**
 * Null must be stated: an absent field is still refused.
 */
const nullOr =
  (check: Check): Check =>
  (value) =>
    value === null || check(value);

const isBoolean = oneOf(true, false);
const isRole = oneOf(...ORG_ROLES);
/**
 * A text such as '3' fails, for `isSafeInteger` doesn't convert; so does 0.
 */
const isCount: Check = (value) => Number.isSafeInteger(value) && Number(value) > 0;
/**
 * The date must write itself back as the same text. '2027-01-02T03:04:05Z' comes back with '.000Z'
 * and fails, as does 30 February, which no date writes. The pattern admits only years of four
 * digits, and an impossible date gives null from `toJSON`, not an exception.
 */
const isIsoTime: Check = (value) =>
  typeof value === 'string' && /^\d{4}-/.test(value) && new Date(value).toJSON() === value;
/**
 * `ok` has to agree with the list: true with no reasons, false with at least one.
 */
const isAccess: Check = (value) =>
  isRecord(value) && isTextList(value.reasons) && value.ok === (value.reasons.length === 0);

const STANDING = { orgId: isDecimalId, role: isRole, canUse: isBoolean };

const MEMBERSHIP = {
  ...STANDING,
  name: isText,
  status: oneOf(...MEMBER_STATUSES),
  membershipId: isDecimalId,
  access: isAccess,
};

const INVITATION = {
  ...STANDING,
  invitationId: isDecimalId,
  orgName: (value: unknown) => typeof value === 'string',
  expiresAt: isIsoTime,
};

const MEMBER = {
  ...STANDING,
  id: isDecimalId,
  accountId: isDecimalId,
  status: oneOf(...MEMBER_STATUSES),
  suspendReason: nullOr(isText),
  suspendedAt: nullOr(isIsoTime),
  suspendedBy: nullOr(isCount),
  joinedAt: isIsoTime,
  updatedAt: isIsoTime,
  version: isCount,
};

/**
 * An empty list passes; one bad row refuses them all.
 */
const isListOf = <Row>(value: unknown, fields: Record<string, Check>): value is Row[] =>
  Array.isArray(value) && value.every((row) => fits(row, fields));

export const readOrgs = ({ orgs }: Data) => isListOf<OrgMembership>(orgs, MEMBERSHIP) && { orgs };

export const readInvitations = ({ invitations }: Data) =>
  isListOf<OrgInvitation>(invitations, INVITATION) && { invitations };

export function readInvitation({ invitation, membership }: Data, id: string) {
  // Overrides the general id check, so a sound invitation with another id is refused.
  const fields = { ...INVITATION, invitationId: oneOf(id), status: oneOf(...INVITATION_STATUSES), expired: isBoolean };
  if (!fits(invitation, fields)) return false;
  const status = invitation.status as InvitationStatus;
  const accepted = status === 'accepted';
  // An accepted invitation must come with a membership in the same organisation. With any other
  // status the membership must be null, and leaving it out is refused.
  const agrees = accepted ? fits(membership, { ...MEMBER, orgId: oneOf(invitation.orgId) }) : membership === null;
  return agrees && { status, accepted };
}

/**
 * The membership is checked but not handed on; `ask` turns the empty object into a plain `{ ok:
 * true }`.
 */
export const readAccepted = ({ membership, replay }: Data) => fits(membership, MEMBER) && isBoolean(replay) && {};

/** Here alone the invitation's id is called `id`. */
export const readDeclined = ({ invitation }: Data, id: string) =>
  fits(invitation, {
    ...STANDING,
    id: oneOf(id),
    status: oneOf('declined'),
    expiresAt: isIsoTime,
    expired: isBoolean,
  }) && {};
