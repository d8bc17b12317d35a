import { expect, test, vi } from 'vitest';
import type { AccountCallResult } from '../account-call.ts';
import { RELAY_TOKEN_PLACEHOLDER } from '../relay-token.ts';
import { issueOrgRelayToken, type OrgProvisioning, provisionOrgRoot } from './org-token.ts';

const TOKEN = 'qv-org-rt1-new';
const issued = (token: string) => ({ status: 200, data: { token } });
const denied = (reasons: string[]) => ({ status: 403, error: 'org-access-denied', data: { reasons } });
const fullDisk = () => {
  throw new Error('ENOSPC');
};

async function provision(reply: AccountCallResult, more: Partial<OrgProvisioning> = {}) {
  const held = ['qv-org-rt1-old'];
  const result = await provisionOrgRoot({
    orgId: '5',
    installId: () => 'install',
    isCurrent: () => true,
    issue: (orgId, installId) => issueOrgRelayToken(orgId, installId, async () => reply),
    holdToken: (token) => held.push(token),
    persistToken() {},
    ...more,
  });
  return { result, held };
}

test('the old token goes before the new one is asked for', async () => {
  const { result, held } = await provision(issued(TOKEN));
  expect([result, held.slice(1)]).toEqual([{ ok: true }, [RELAY_TOKEN_PLACEHOLDER, TOKEN]]);
});

test.each<[string, AccountCallResult, Partial<OrgProvisioning>, object]>([
  ['refused', denied(['org-closed']), {}, { error: 'org-access-denied', reasons: ['org-closed'] }],
  ['a reason without words', denied(['']), {}, { error: 'org-access-denied' }],
  ['a person’s token', issued('sk-relay-1'), {}, { error: 'invalid-response' }],
  ['only the prefix', issued('qv-org-rt1-'), {}, { error: 'invalid-response' }],
  ['no install id', issued(TOKEN), { installId: () => '' }, { error: 'org-status-unavailable' }],
  ['too long an install id', issued(TOKEN), { installId: () => 'x'.repeat(65) }, { error: 'invalid-input' }],
  ['not stored', issued(TOKEN), { persistToken: fullDisk }, { error: 'org-status-unavailable' }],
  [
    'the root is left meanwhile',
    issued(TOKEN),
    { isCurrent: vi.fn(() => false).mockReturnValueOnce(true) },
    { error: 'org-context-changed' },
  ],
])('the placeholder stays: %s', async (_, reply, more, failure) => {
  const { result, held } = await provision(reply, more);
  expect([result, held.at(-1)]).toEqual([{ ok: false, ...failure }, RELAY_TOKEN_PLACEHOLDER]);
});
