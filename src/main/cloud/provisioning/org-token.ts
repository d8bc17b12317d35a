import { isDecimalId, isText, type OrgApiResult } from '../../../shared/organizations/records.ts';
import { installId } from '../../accounts/index.ts';
import { type AccountCall, isRefusal, orgCall, orgFailureOf } from '../account-call.ts';
import { rawRelayEnv } from '../endpoints.ts';
import { captureOrgRuntimeLease } from '../org-policy.ts';
import { forgetRelayToken, setRelayToken } from '../relay.ts';
import { isOrgToken } from '../relay-token.ts';
import { saveRelayToken } from '../relay-token-file.ts';

const LONGEST_INSTALL_ID = 64;

/** `isRefused`: the organisation doesn't pay for this member now. */
type Issued<Success = unknown> = OrgApiResult<Success> & { isRefused?: boolean };

export async function issueOrgRelayToken(
  orgId: string,
  installId: string,
  call: AccountCall = orgCall,
): Promise<Issued<{ token: string }>> {
  if (!isDecimalId(orgId) || !isText(installId) || installId.trim().length > LONGEST_INSTALL_ID) {
    return { ok: false, error: 'invalid-input' };
  }
  const reply = await call(`/orgs/${orgId}/runtime-tokens`, { method: 'POST', body: { installId } });
  const failure = orgFailureOf(reply);
  if (failure) return { ...failure, ...(isRefusal(reply) && { isRefused: true }) };
  const { token } = reply.data;
  return isOrgToken(token) ? { ok: true, token } : { ok: false, error: 'invalid-response' };
}

export interface OrgProvisioning {
  orgId: string;
  /** Empty when unknown. */
  installId(): string;
  /** True while root and organisation are those that the pass began with. */
  isCurrent(): boolean;
  issue: typeof issueOrgRelayToken;
  holdToken(token: string): void;
  forgetToken(): void;
  persistToken(token: string): void;
}

const CHANGED = { ok: false, error: 'org-context-changed' } as const;
const UNAVAILABLE = { ok: false, error: 'org-status-unavailable' } as const;

/** Gets the token that the organisation pays for. The one that is held goes only for a new one, or when that is refused. */
export async function provisionOrgRoot(parts: OrgProvisioning): Promise<Issued> {
  const { isCurrent } = parts;
  if (!isCurrent()) return CHANGED;
  try {
    const id = parts.installId();
    if (!id) return UNAVAILABLE;
    const issued = await parts.issue(parts.orgId, id);
    if (!isCurrent()) return CHANGED;
    if (!issued.ok) {
      if (issued.isRefused) parts.forgetToken();
      return issued;
    }
    parts.persistToken(issued.token);
    parts.holdToken(issued.token);
    return { ok: true };
  } catch {
    return isCurrent() ? UNAVAILABLE : CHANGED; // no token counts that didn't pass every step
  }
}

/** The pass of an organisation's root. It trusts no cached token, and leaves the route alone. */
export async function provisionForOrg(orgId: string, profile: string, isSameRoot: () => boolean): Promise<Issued> {
  const isSameOrg = captureOrgRuntimeLease();
  const org = await provisionOrgRoot({
    orgId,
    installId: () => installId(profile),
    isCurrent: () => isSameRoot() && isSameOrg(),
    issue: issueOrgRelayToken,
    holdToken: setRelayToken,
    forgetToken: forgetRelayToken,
    persistToken(token) {
      const identityUrl = rawRelayEnv()?.identityUrl;
      if (identityUrl) saveRelayToken({ installId: installId(profile), identityUrl }, token);
    },
  });
  if (!org.ok) console.warn('[org-runtime] no token was issued:', org.error, org.reasons ?? '');
  return org;
}
