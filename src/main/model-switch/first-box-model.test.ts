/*
 * Runs takeFirstBoxModel with a hand-made box status and a fake writer and looks at which routes
 * get written; a second table asks mayBeFirstDefault directly. Both work on a config.yaml in a
 * test home, so whether a model is already set is read from a file. One route object is shared and
 * changed from case to case: model library, config and status take their address from it and so
 * agree.
 */
import { expect, test, vi } from 'vitest';
import type { BoxStatus } from '../../shared/boxes/status.ts';
import { useTestHome } from '../profile-paths/home.fixture.ts';
import { getInstallationOrigin, markInstallationDefaultApplied } from '../roots/index.ts';
import { takeFirstBoxModel } from './first-box-model.ts';
import { mayBeFirstDefault } from './first-default.ts';

const route = vi.hoisted(() => ({
  provider: 'quorvel-box-chat',
  model: 'practice',
  baseUrl: 'http://10.0.0.2:18500/v1',
}));
vi.mock(import('../model-library/index.ts'), async (real) => ({
  ...(await real()),
  // The list is built at each call, so its row has the address that the running case has set.
  listBoxModels: () => [
    { ...route, id: 'one', name: '', createdAt: 0, boxSource: { serialNumber: 'B1', groupKey: 'chat' } },
  ],
}));
vi.mock(import('../roots/index.ts'), async (real) => ({
  ...(await real()),
  // mayBeFirstDefault asks for this first, so without it both tables would get a refusal whatever
  // the route.
  getArtifactCapabilities: () => ({ distribution: 'offline' }) as never,
  getInstallationOrigin: vi.fn(),
  markInstallationDefaultApplied: vi.fn(),
}));

const home = useTestHome();

/**
 * Copied before a case overwrites route.baseUrl, so that cases without an address get the private
 * one back.
 */
const OFFICE = route.baseUrl;

test.each([
  ['a new installation without a model', { isNew: true }, [route]],
  ['an installation that was in use', { isNew: false }, []],
  ['one of which nobody can tell', { isNew: null }, []],
  ["a model of the user's", { isNew: true, config: 'model:\n  default: mine\n' }, []],
  ['another box before the write', { isNew: true, laterContext: '1:B2' }, []],
  ['an address outside the office', { isNew: true, address: 'https://models.example/v1' }, []],
])(
  "the box's first model and %s",
  async (_, given: { isNew: boolean | null; config?: string; laterContext?: string; address?: string }, expected) => {
    vi.mocked(getInstallationOrigin).mockReturnValue(given.isNew);
    vi.mocked(markInstallationDefaultApplied).mockClear();
    route.baseUrl = given.address ?? OFFICE;
    home.write(
      'config.yaml',
      `custom_providers:\n  - {name: ${route.provider}, base_url: "${route.baseUrl}"}\n${given.config ?? ''}`,
    );
    // The first model isn't ready, so the choice has to skip it and take the second.
    const models = [
      { state: 'switching' },
      { state: 'ready', providerKey: route.provider, modelName: route.model, baseUrl: route.baseUrl },
    ];
    const status = { profile: 'default', contextId: '1:B1', snapshot: { box: { serialNumber: 'B1' }, models } };
    const written: unknown[] = [];
    await takeFirstBoxModel(
      () => status as BoxStatus,
      async (chosen, _profile, isWanted) => {
        // The box changes before isWanted is asked, as it could while a writer waits. With '1:B2'
        // the context differs from the '1:B1' noted at the start, so nothing is pushed and ok is
        // false.
        status.contextId = given.laterContext ?? status.contextId;
        return { ok: isWanted() && written.push(chosen) > 0 };
      },
    );
    expect(written).toEqual(expected);
    // The installation is marked only after a successful write: once for the first case, not at
    // all for the others.
    expect(markInstallationDefaultApplied).toHaveBeenCalledTimes(expected.length);
  },
);

test.each([
  ['a vendor, which has its own address', 'deepseek', '', '', true],
  ['a server on the internet', 'custom:mine', 'https://models.example/v1', '', true],
  ["a vendor's key at another address", 'deepseek', 'https://models.example/v1', '', false],
  ['a profile that has a model', 'deepseek', '', 'model:\n  default: mine\n', false],
])('the first model that the user adds is used: %s', (_, provider, baseUrl, config, expected) => {
  home.write('config.yaml', `custom_providers:\n  - {name: mine, base_url: "https://models.example/v1"}\n${config}`);
  expect(mayBeFirstDefault({ provider, model: 'm', baseUrl }, 'default')).toBe(expected);
});
