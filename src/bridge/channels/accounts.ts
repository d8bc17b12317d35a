/*
 * Types the requests by which the page signs in and out, verifies a code, leaves or deletes an
 * account, and lists, joins and switches organizations. Each key is a channel's name, and `call`
 * holds its argument tuple and result as types alone: at run time every entry is the same `{ kind:
 * 'call' }`. From such an entry `channel.ts` derives the handler, which may answer directly or
 * with a promise, so a changed tuple shows up in the type check.
 */
import type {
  AccountDeleteReply,
  AuthLogoutReply,
  AuthStatusReply,
  AuthVerifyReply,
  CloudLoginGateDecision,
  IdentityApiResult,
  LoginEnding,
  OrgCurrentReply,
  RootSwitchResult,
} from '../../shared/account.ts';
import type {
  IdentityPickStatus,
  InvitationStatus,
  OrgApiResult,
  OrgInvitation,
  OrgMembership,
  OrgSwitchReply,
  OrgSwitchRequest,
} from '../../shared/organizations/records.ts';
import { call } from '../channel.ts';

/**
 * Tuple labels are only for reading; types are matched by position. In `auth-verify` both values
 * are strings, so a swapped phone and code would still compile. A bare `call()` takes no arguments
 * and gives no result.
 */
export const accountsChannels = {
  'auth-recovery-restart': call<[], RootSwitchResult>(),
  'auth-recovery-guest': call<[], RootSwitchResult>(),
  'auth-status': call<[], AuthStatusReply>(),
  'auth-send-code': call<[phone: string, consent: boolean], IdentityApiResult>(),
  'auth-verify': call<[phone: string, code: string], AuthVerifyReply>(),
  'auth-login-ending': call<[], LoginEnding | undefined>(),
  /** Somebody is at the window: a login that the service ends, or has ended, keeps its root open meanwhile. */
  'auth-note-use': call(),
  'auth-logout': call<[], AuthLogoutReply>(),
  'auth-delete-account': call<[], AccountDeleteReply>(),
  'login-gate-status': call<[], CloudLoginGateDecision>(),
  'login-gate-dismiss': call<[], { ok: boolean; error?: 'root-locked' }>(),
  'relay-managed-login-required': call<[], boolean>(),
  'relay-billing-active': call<[], boolean>(),
  'org:list': call<[], OrgApiResult<{ orgs: OrgMembership[] }>>(),
  'org:invitations': call<[], OrgApiResult<{ invitations: OrgInvitation[] }>>(),
  'org:invitation': call<[id: string], OrgApiResult<{ status: InvitationStatus; accepted: boolean }>>(),
  'org:accept-invitation': call<[id: string], OrgApiResult>(),
  'org:decline-invitation': call<[id: string], OrgApiResult>(),
  'org:switch': call<[request: OrgSwitchRequest], OrgSwitchReply>(),
  'org:current': call<[], OrgCurrentReply>(),
  'org:identity-pick-status': call<[], IdentityPickStatus>(),
  'org:identity-pick-done': call<[ticket: string], OrgApiResult>(),
  'org:open-enterprise-center': call<[], OrgApiResult>(),
};
