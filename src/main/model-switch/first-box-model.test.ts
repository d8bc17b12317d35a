import { expect, test, vi } from 'vitest';
import type { BoxStatus } from '../../shared/boxes/status.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { getInstallationOrigin, markInstallationDefaultApplied } from '../roots/index.ts';
import { takeFirstBoxModel } from './first-box-model.ts';

const route = vi.hoisted(() => ({
  provider: 'quorvel-box-chat',
  model: 'practice',
  baseUrl: 'http://10.0.0.2:18500/v1',
}));
vi.mock(import('../model-library/index.ts'), async (real) => ({
  ...(await real()),
  listBoxModels: () => [
    { ...route, id: 'one', name: '', createdAt: 0, boxSource: { serialNumber: 'B1', groupKey: 'chat' } },
  ],
}));
vi.mock(import('../roots/index.ts'), async (real) => ({
  ...(await real()),
  getArtifactCapabilities: () => ({ distribution: 'offline' }) as never,
  getInstallationOrigin: vi.fn(),
  markInstallationDefaultApplied: vi.fn(),
}));

const home = useTestHome();
const models = [
  { state: 'switching' },
  { state: 'ready', providerKey: route.provider, modelName: route.model, baseUrl: route.baseUrl },
];

test.each([
  ['a new installation without a model', { isNew: true }, [route]],
  ['an installation that was in use', { isNew: false }, []],
  ['one of which nobody can tell', { isNew: null }, []],
  ["a model of the user's", { isNew: true, config: 'model:\n  default: mine\n' }, []],
  ['another box before the write', { isNew: true, laterContext: '1:B2' }, []],
])(
  "the box's first model and %s",
  async (_, given: { isNew: boolean | null; config?: string; laterContext?: string }, expected) => {
    vi.mocked(getInstallationOrigin).mockReturnValue(given.isNew);
    vi.mocked(markInstallationDefaultApplied).mockClear();
    home.write(
      'config.yaml',
      `custom_providers:\n  - {name: ${route.provider}, base_url: "${route.baseUrl}"}\n${given.config ?? ''}`,
    );
    const status = { profile: 'default', contextId: '1:B1', snapshot: { box: { serialNumber: 'B1' }, models } };
    const written: unknown[] = [];
    await takeFirstBoxModel(
      () => status as BoxStatus,
      async (chosen, _profile, isWanted) => {
        status.contextId = given.laterContext ?? status.contextId;
        return { ok: isWanted() && written.push(chosen) > 0 };
      },
    );
    expect(written).toEqual(expected);
    expect(markInstallationDefaultApplied).toHaveBeenCalledTimes(expected.length);
  },
);
