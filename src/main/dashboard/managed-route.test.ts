import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { installEngine } from '../../../scripts/engine-payload.ts';
import { provideSecureStorage, saveSessionForAccount } from '../accounts/index.ts';
import { openProfile, RELAY } from '../cloud/profile.fixture.ts';
import { forgetRelayToken, setRelayToken } from '../cloud/relay.ts';
import { createGatewayHandlers } from '../gateway/index.ts';
import { createDashboards, type Dashboards } from './dashboards.ts';

const installHome = mkdtempSync(join(tmpdir(), 'quorvel-managed-'));
const managed = {
  model: { provider: 'glm', default: 'glm-5', base_url: RELAY },
  library: [{ provider: 'glm', model: 'glm-5', baseUrl: RELAY }],
};
const owner = { v: 2, kind: 'org', accountId: '7', orgId: '3', claimedAt: '' } as const;
let dashboards: Dashboards;

beforeAll(() => installEngine(installHome));
afterAll(() => rmSync(installHome, { recursive: true, force: true }));
beforeEach(() => {
  dashboards = createDashboards();
  const secrets = { available: () => true, encrypt: (text: string) => Buffer.from(text), decrypt: String };
  provideSecureStorage({ app: { ready: true }, secrets });
});
afterEach(forgetRelayToken);

function openManagedProfile(more: Parameters<typeof openProfile>[0] = {}) {
  const profile = openProfile({ ...managed, ...more });
  vi.stubEnv('QUORVEL_INSTALL_HOME', installHome);
  mkdirSync(join(profile.home, 'logs'), { recursive: true });
  return profile;
}

test('without the relay’s token a managed route starts nothing', async () => {
  using _profile = openManagedProfile();
  expect(await dashboards.startDashboard()).toMatchObject({ running: false, error: 'managed-credential-unavailable' });
  expect(dashboards.hasDashboardRuntimeForAdoption()).toBe(false);
});

test('with it the server holds the credential in place of the user’s keys', async () => {
  using _profile = openManagedProfile();
  vi.stubEnv('GLM_API_KEY', 'users-own');
  setRelayToken('sk-customer');
  const { connection } = await dashboards.startDashboard();
  const environment = readFileSync(`/proc/${connection?.pid}/environ`, 'utf8').split('\0');
  expect(environment).toContain('GLM_API_KEY=sk-customer');
  expect(environment).toContain(`QUORVEL_MANAGED_ENDPOINT=${RELAY}`);
  expect(environment.join()).not.toContain('users-own');

  const route = { provider: 'glm', model: 'glm-5', baseUrl: '', routeKind: 'managed', credentialSlot: 'zai' } as const;
  const isServed = createGatewayHandlers({ ...dashboards, endRuns: async () => true }).everywhere[
    'get-runtime-route-ownership-evidence'
  ];
  expect(isServed(undefined, route)).toMatchObject({ match: true });
  await dashboards.stopAllDashboards();
});

test('a server of a chat with the maker’s model has the present token, whatever else the agent’s default needs', async () => {
  const vendor = { provider: 'deepseek', default: 'deepseek-v4-pro', base_url: 'https://api.deepseek.com/v1' };
  using _profile = openManagedProfile({ model: vendor, env: { DEEPSEEK_API_KEY: 'users-own' } });
  setRelayToken('sk-customer');
  await dashboards.startDashboard('default', { provider: 'glm', model: 'glm-5', baseUrl: RELAY });
  expect(dashboards.dashboardProfilesNeedingRelayRestart()).toEqual(['default']);
  expect(dashboards.hasOldRelayToken('default')).toBe(false);
  setRelayToken('sk-newer');
  expect(dashboards.hasOldRelayToken('default')).toBe(true);
  await dashboards.stopAllDashboards();
});

test('an organisation pays only for a server that declares its policy', async () => {
  using _profile = openManagedProfile({ owner });
  saveSessionForAccount('tok', '7');
  expect(await dashboards.startDashboard()).toMatchObject({ error: 'org-runtime-credential-unavailable' });
  setRelayToken('qv-org-rt1-token');
  expect(await dashboards.startDashboard()).toMatchObject({ running: true });
  await dashboards.stopDashboard();
  vi.stubEnv('OSTREL_STANDIN', 'no-policy');
  expect(await dashboards.startDashboard()).toMatchObject({ running: false, error: 'org-runtime-policy-unavailable' });
  expect(dashboards.getDashboardStatus().running).toBe(true);
  await dashboards.stopAllDashboards();
});
