import { isDecimalId, isText, type OrgApiResult } from '../../../shared/organizations/records.ts';
import { installId } from '../../accounts/index.ts';
import { type AccountCall, orgCall, orgFailureOf } from '../account-call.ts';
import { rawRelayEnv } from '../endpoints.ts';
import { captureOrgRuntimeLease } from '../org-policy.ts';
import { getRelayToken, setRelayToken } from '../relay.ts';
import { isOrgToken, RELAY_TOKEN_PLACEHOLDER } from '../relay-token.ts';
import { saveRelayToken } from '../relay-token-file.ts';

const LONGEST_INSTALL_ID = 64;

export async function issueOrgRelayToken(
  orgId: string,
  installId: string,
  call: AccountCall = orgCall,
): Promise<OrgApiResult<{ token: string }>> {
  if (!isDecimalId(orgId) || !isText(installId) || installId.trim().length > LONGEST_INSTALL_ID) {
    return { ok: false, error: 'invalid-input' };
  }
  const reply = await call(`/orgs/${orgId}/runtime-tokens`, { method: 'POST', body: { installId } });
  const { token } = reply.data;
  return orgFailureOf(reply) ?? (isOrgToken(token) ? { ok: true, token } : { ok: false, error: 'invalid-response' });
}

export interface OrgProvisioning {
  orgId: string;
  /** Empty when unknown. */
  installId(): string;
  /** True while root and organisation are those that the pass began with. */
  isCurrent(): boolean;
  issue: typeof issueOrgRelayToken;
  holdToken(token: string): void;
  persistToken(token: string): void;
}

const CHANGED = { ok: false, error: 'org-context-changed' } as const;
const UNAVAILABLE = { ok: false, error: 'org-status-unavailable' } as const;

/** Gets the token that the organisation pays for. Until it is there, and after any failure, engines get the placeholder. */
export async function provisionOrgRoot(parts: OrgProvisioning): Promise<OrgApiResult> {
  const { isCurrent, holdToken } = parts;
  if (!isCurrent()) return CHANGED;
  try {
    holdToken(RELAY_TOKEN_PLACEHOLDER);
    const id = parts.installId();
    if (!id) return UNAVAILABLE;
    const issued = await parts.issue(parts.orgId, id);
    if (!isCurrent()) return CHANGED;
    if (!issued.ok) return issued;
    if (!isOrgToken(issued.token)) return { ok: false, error: 'org-token-invalid' };
    holdToken(issued.token);
    parts.persistToken(issued.token);
    return { ok: true };
  } catch {
    // Whichever step it was, no token counts that didn't pass them all.
    if (!isCurrent()) return CHANGED;
    holdToken(RELAY_TOKEN_PLACEHOLDER);
    return UNAVAILABLE;
  }
}

/** The pass of an organisation's root. It trusts no cached token, and leaves the route alone. */
export async function provisionForOrg(orgId: string, profile: string, isSameRoot: () => boolean) {
  // Another token would end every chat that works on this one, and the relay judges each call anew anyway.
  if (isOrgToken(getRelayToken())) return { ok: true };
  const isSameOrg = captureOrgRuntimeLease();
  const org = await provisionOrgRoot({
    orgId,
    installId: () => installId(profile),
    isCurrent: () => isSameRoot() && isSameOrg(),
    issue: issueOrgRelayToken,
    holdToken: setRelayToken,
    persistToken(token) {
      const identityUrl = rawRelayEnv()?.identityUrl;
      if (identityUrl) saveRelayToken({ installId: installId(profile), identityUrl }, token);
    },
  });
  if (!org.ok) console.warn('[org-runtime] no token was issued:', org.error, org.reasons ?? '');
  return { ok: org.ok, org };
}
