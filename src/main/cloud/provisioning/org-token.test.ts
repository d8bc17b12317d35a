/*
 * Runs `provisionOrgRoot` with the real `issueOrgRelayToken` over a made-up reply and looks at
 * which token is held afterwards. Each row gives the reply, the parts to replace, the expected
 * result and the token left: NEW once issued, undefined after a refusal, OLD after any other
 * failure.
 */
import { expect, test, vi } from 'vitest';
import type { AccountCallResult } from '../account-call.ts';
import { issueOrgRelayToken, type OrgProvisioning, provisionOrgRoot } from './org-token.ts';

const [OLD, NEW] = ['qv-org-rt1-old', 'qv-org-rt1-new'];
const issued = (token: string) => ({ status: 200, data: { token } });
const denied = (status: number, error: string, reasons: string[] = []) => ({ status, error, data: { reasons } });
/**
 * Thrown while the token is being stored, which comes before holding it, so OLD is still held.
 */
const fullDisk = () => {
  throw new Error('ENOSPC');
};

test.each<[string, string | undefined, AccountCallResult, Partial<OrgProvisioning>, object]>([
  ['a new one', NEW, issued(NEW), {}, { ok: true }],
  ['refused', undefined, denied(403, 'org-access-denied', ['org-closed']), {}, { reasons: ['org-closed'] }],
  ['refused without words', undefined, denied(403, 'org-access-denied', ['']), {}, { error: 'org-access-denied' }],
  ['a login that has ended', undefined, denied(401, 'login-required'), {}, { error: 'login-required' }],
  ['maintenance', OLD, denied(503, 'maintenance'), {}, { error: 'maintenance' }],
  ['a code that nobody knows', OLD, denied(409, 'blue-moon'), {}, { error: 'blue-moon' }],
  ['a “no” that isn’t the service’s', OLD, denied(403, 'server-error'), {}, { error: 'server-error' }],
  ['a person’s token', OLD, issued('sk-relay-1'), {}, { error: 'invalid-response' }],
  ['only the prefix', OLD, issued('qv-org-rt1-'), {}, { error: 'invalid-response' }],
  ['no install id', OLD, issued(NEW), { installId: () => '' }, { error: 'org-status-unavailable' }],
  ['too long an install id', OLD, issued(NEW), { installId: () => 'x'.repeat(65) }, { error: 'invalid-input' }],
  ['not stored', OLD, issued(NEW), { persistToken: fullDisk }, { error: 'org-status-unavailable' }],
  [
    'the root is left meanwhile',
    OLD,
    issued(NEW),
    { isCurrent: vi.fn(() => false).mockReturnValueOnce(true) },
    { error: 'org-context-changed' },
  ],
])('only the service’s own “no” takes the token away: %s', async (_, token, reply, more, expected) => {
  let held: string | undefined = OLD;
  const result = await provisionOrgRoot({
    orgId: '5',
    // Well within the limit of 64 characters; the row with 65 fails before the service is called.
    installId: () => 'install',
    // The last row replaces this with true once, then false: the token is issued, but the second
    // check stops the pass before anything is stored or held.
    isCurrent: () => true,
    issue: (orgId, installId) => issueOrgRelayToken(orgId, installId, async () => reply),
    holdToken: (token) => {
      held = token;
    },
    forgetToken: () => {
      held = undefined;
    },
    persistToken() {},
    ...more,
  });
  // The result is matched in part, so extra fields such as `isRefused` don't count, while the held
  // token must match exactly.
  expect([result, held]).toEqual([expect.objectContaining(expected), token]);
});
