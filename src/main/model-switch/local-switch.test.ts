import { expect, test, vi } from 'vitest';
import type { Dashboards } from '../dashboard/index.ts';
import { setModelConfig } from '../engine-files/index.ts';
import type { EngineRenewal } from '../engine-renewal/index.ts';
import { resumeGateways } from '../gateway/index.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { createLocalSwitch } from './local-switch.ts';

const route = vi.hoisted(() => ({ provider: 'custom', model: 'practice', baseUrl: 'http://127.0.0.1:1/v1' }));

vi.mock(import('../accounts/index.ts'), async (real) => ({ ...(await real()), rootUnavailable: () => false }));
vi.mock(import('../gateway/index.ts'), async (real) => ({
  ...(await real()),
  resumeGateways: vi.fn(async () => true),
}));
vi.mock(import('./proof/verify.ts'), () => ({
  verifyDashboardModelRoute: async () => ({
    dashboardReady: true,
    modelOptions: { ...route, apiMode: 'chat_completions' as const },
  }),
}));

useTestHome();

test('a gateway that waits for a model comes back also when the saved one is chosen', async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const dashboards = { getPrivateServerClient: () => ({ needsRelayRestart: () => false }) } as unknown as Dashboards;
  const { setLocalModelConfigDetailed } = createLocalSwitch(dashboards, {} as EngineRenewal);
  const choose = async () => (await setLocalModelConfigDetailed(route, 'default')).code;
  setModelConfig(route, 'default');
  expect(await choose()).toBe('unchanged');
  expect(resumeGateways).toHaveBeenCalledWith(['default']);
});
