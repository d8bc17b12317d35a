import type { AccountDeleteReply, AuthLogoutReply, AuthStatusReply, AuthVerifyReply, CloudLoginGateDecision, IdentityApiResult, OrgCurrentReply, RootSwitchResult } from '../../shared/account.ts';
import { call, later } from '../channel.ts';

export const accountsChannels = {
  'auth-recovery-restart': call<[], RootSwitchResult>(),
  'auth-recovery-guest': call<[], RootSwitchResult>(),
  'auth-status': call<[], AuthStatusReply>(),
  'auth-send-code': call<[phone: string, consent: boolean], IdentityApiResult>(),
  'auth-verify': call<[phone: string, code: string], AuthVerifyReply>(),
  'auth-logout': call<[], AuthLogoutReply>(),
  'auth-delete-account': call<[], AccountDeleteReply>(),
  'login-gate-status': call<[], CloudLoginGateDecision>(),
  'login-gate-dismiss': call<[], { ok: boolean; error?: 'root-locked' }>(),
  'relay-managed-login-required': call<[], boolean>(),
  'relay-billing-active': call<[], boolean>(),
  'org:list': later(),
  'org:invitations': later(),
  'org:invitation': later(),
  'org:accept-invitation': later(),
  'org:decline-invitation': later(),
  'org:switch': later(),
  'org:current': call<[], OrgCurrentReply>(),
  'org:identity-pick-status': later(),
  'org:identity-pick-done': later(),
  'org:open-enterprise-center': later(),
};
