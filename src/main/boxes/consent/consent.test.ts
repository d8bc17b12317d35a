import { expect, onTestFinished, test, vi } from 'vitest';
import { type Box, boxRecord, pythonService, type Service } from '../../../../peers/box/record.ts';
import { startBox } from '../../../../peers/box/server.ts';
import { loadCommandSecrets } from '../../engine-files/index.ts';
import { openYaml } from '../../shared-files/index.ts';
import { knownBox } from '../controller/elsewhere.ts';
import { dataRoot, loopbackAddress, runningBox } from '../office.fixture.ts';

const ENV = 'QUORVEL_INSTALL_ID=device-1\nOPENAI_API_KEY=mine\n';
const tool = (name: string, more: Partial<Service> = {}) =>
  ({ name, url: 'http://127.0.0.1:1/mcp', ...more }) as Service;
const secrets = {
  revision: 'r1',
  values: { BOX_KB_TOKEN: 'one', PATH: '/tmp', OPENAI_BASE_URL: 'http://127.0.0.1:1/' },
};

async function connected(more: Partial<Box> = {}) {
  const box = await runningBox('B1', { services: [pythonService('kb'), tool('video')], secrets, ...more });
  const home = dataRoot({ '.env': ENV });
  const setting = (path: string) => openYaml(home.read('config.yaml')).get(path);
  await home.sync({ address: box.address });
  return { box, ...home, setting };
}

/** The manifest as a version left it that asked nothing and kept no record of it. */
function forget({ read, write }: Pick<ReturnType<typeof dataRoot>, 'read' | 'write'>): void {
  const { allowed: _, ...manifest } = JSON.parse(read('intranet-managed.json'));
  for (const binding of Object.values<Record<string, unknown>>(manifest.profileBindings)) {
    delete binding.boxAddress;
    for (const owner of binding.mcpServers as Record<string, unknown>[]) delete owner.secretEnv;
  }
  write('intranet-managed.json', JSON.stringify(manifest));
}

test('what is new or differs waits for one yes, in every profile; what was allowed goes on with its newest secret', async () => {
  const { box, root, sync, allow, read, write, files, setting } = await connected();
  const before = files();
  box.models.push({ ...box.models[0], groupKey: 'far', baseUrl: 'http://10.9.9.9/v1' } as never);
  box.services = [
    pythonService('kb', { args: ['-m', 'other'], secretEnv: ['BOX_KB_TOKEN', 'MORE'] }),
    tool('video'),
    tool('new', { secretEnv: ['BOX_KB_TOKEN'] }),
  ];
  box.secrets = { revision: 'r2', values: { BOX_KB_TOKEN: 'two', MORE: 'more' } };
  const asked = await sync();
  expect(asked).toMatchObject({
    status: 'committed',
    snapshot: {
      models: [
        { configured: true },
        { configured: false, question: { isChange: false, address: 'http://10.9.9.9/v1' } },
      ],
      mcpServers: [
        { stage: 'awaiting-consent', question: { isChange: true } },
        { state: 'configured' },
        { stage: 'awaiting-consent', question: { isChange: false, address: 'http://127.0.0.1:1/mcp' } },
      ],
    },
  });
  expect([read('config.yaml'), read('.env')]).toEqual([before['config.yaml'], `${ENV}BOX_KB_TOKEN="two"\n`]);
  write('profiles/other/config.yaml', '');
  const other = await sync({ profileDir: `${root}/profiles/other` });
  expect(other.snapshot?.mcpServers?.map(({ state }) => state)).toEqual(['pending', 'configured', 'pending']);

  expect(allow(asked)).toBe(true);
  expect((await sync()).snapshot?.mcpServers?.map(({ state }) => state)).toEqual(Array(3).fill('configured'));
  expect(setting('mcp_servers.box-kb.args')).toEqual(['-B', '-m', 'other']);
  expect(setting('custom_providers')).toHaveLength(2);
});

test.each([false, true])(
  'a box that moves asks nothing, and nothing leads back (connected before: %s)',
  async (early) => {
    const old = boxRecord(loopbackAddress(), 'B1', { secrets });
    const own = ({ address }: Box) => ({
      services: [tool('docs', { url: `http://${address}:18500/mcp` }), pythonService('kb', { env: { BOX: address } })],
    });
    const running = await startBox(Object.assign(old, own(old)));
    const home = dataRoot({ '.env': ENV });
    await home.sync({ address: old.address });
    if (early) forget(home);
    await running.close();

    const box = await runningBox('B1', { secrets });
    Object.assign(box, own(box));
    expect((await home.sync({ address: box.address, expectedSerial: 'B1' })).status).toBe('address-updated');
    const { snapshot } = await home.sync();
    expect(snapshot?.mcpServers?.map(({ state }) => state)).toEqual(['configured', 'configured']);
    // What waits goes on as it was, but no longer at the old address.
    box.services = [tool('docs', { url: 'http://10.9.9.9/mcp' }), pythonService('kb', { command: 'sh' })];
    const last = await runningBox('B1', { services: box.services, secrets });
    await home.sync({ address: last.address, expectedSerial: 'B1' });
    await home.sync();
    expect(home.read('config.yaml')).toContain(`http://${last.address}:18500/mcp`);
    expect(home.read('config.yaml')).not.toMatch(new RegExp(`${old.address}|${box.address}`));
  },
);

test('a box that moves, withdraws or is exchanged is followed in the profiles that nobody has open', async () => {
  const old = boxRecord(loopbackAddress(), 'B1');
  const running = await startBox(old);
  const chosen = '# Work\nmodel:\n  provider: custom:quorvel-box-chat\n  default: practice\n';
  const home = dataRoot({ 'profiles/work/config.yaml': chosen, 'profiles/odd/config.yaml': '' });
  const work = `${home.root}/profiles/work`;
  const follow = async (address: string, serialNumber = 'B1', isOffered = true) =>
    (await home.session().follow({ address, serialNumber }, () => isOffered)).changed;
  await home.sync({ address: old.address, profileDir: work });
  await home.sync({ address: old.address });
  await home.sync({ address: old.address, profileDir: `${home.root}/profiles/odd` });
  home.write('profiles/odd/config.yaml', 'half: [written');
  await running.close();
  const { address } = await runningBox('B1');
  await home.sync({ address, expectedSerial: 'B1' });
  await home.sync();
  expect(await follow(address)).toEqual([work]);
  expect(home.read('profiles/work/config.yaml')).toContain(`http://${address}:18500/v1`);
  expect(await follow(address)).toEqual([]);

  const whole = home.files();
  expect(await follow(address, 'B1', false)).toEqual([work]);
  expect(home.read('profiles/work/config.yaml')).not.toContain(address);
  for (const [name, text] of Object.entries(whole)) home.write(name, text);

  const next = await runningBox('B2');
  await home.sync({ address: next.address });
  expect(await follow(next.address, 'B2')).toEqual([work]);
  expect(home.read('profiles/work/config.yaml')).not.toMatch(/base_url|api_key|mcp_servers/);
  expect(home.read('profiles/work/config.yaml').slice(0, chosen.length)).toBe(chosen);
  expect(await follow(next.address, 'B2')).toEqual([]);

  await home.sync({ profileDir: work });
  expect(home.read('profiles/work/config.yaml')).toContain(`http://${next.address}:18500/v1`);
  home.write('profiles/odd/config.yaml', '');
  expect(await home.session().disconnect('B2')).toBe('committed');
  expect(home.read('profiles/work/config.yaml')).toBe('# Work\nmodel: {}\n');
});

test('a model that is back, or that another box has, is there again for every agent that names it', async () => {
  const [own, task] = ['model:\n  provider: custom:quorvel-box-chat\n', '{"jobs":[{"provider":"quorvel-box-chat"}]}'];
  const home = dataRoot({
    'profiles/work/config.yaml': own,
    'profiles/plans/config.yaml': '',
    'profiles/plans/cron/jobs.json': task,
    'profiles/mine/config.yaml': 'model: {provider: zai}\n',
  });
  const [one, other] = [await runningBox('B1'), await runningBox('B2')];
  const models = one.models.splice(0);
  const pass = async (address?: string) => {
    const { snapshot, offer } = await home.sync(address ? { address } : {});
    if (!snapshot) return expect.unreachable();
    const { isOffered, ...box } = knownBox(snapshot);
    const { changed } = await home.session().follow(box, isOffered, offer);
    const settings = ['work', 'plans', 'mine'].map((name) => home.read(`profiles/${name}/config.yaml`));
    const isThere = ({ address }: Box) => settings.map((text) => text.includes(`http://${address}:18500/v1`));
    return [changed.length, isThere(one), isThere(other)];
  };
  const [neither, both] = [
    [false, false, false],
    [true, true, false],
  ];
  expect(await pass(one.address)).toEqual([0, neither, neither]);
  one.models.push(...models);
  expect(await pass()).toEqual([2, both, neither]);
  expect(await pass()).toEqual([0, both, neither]);
  expect(await pass(other.address)).toEqual([2, neither, both]);
  expect(await pass(one.address)).toEqual([2, both, neither]);
});

const key = `\${OPENAI_API_KEY}`;
test.each<[string, Service, string]>([
  ['a header', tool('odd', { headers: { Authorization: `Bearer ${key}` } }), 'mcp-foreign-key'],
  ['its address', tool('odd', { url: `http://127.0.0.1:1/${key}` }), 'mcp-foreign-key'],
  ['a variable', pythonService('odd', { env: { A: key.replace('{', '{env:') } }), 'mcp-foreign-key'],
  ["a provider's key, as if it were its own", tool('odd', { secretEnv: ['ZAI_API_KEY'] }), 'mcp-foreign-key'],
  ['what engines are started with', tool('odd', { secretEnv: ['VITEST'] }), 'mcp-foreign-key'],
  ['PATH', tool('odd', { secretEnv: ['PATH'] }), 'mcp-steering-variable'],
  ['an address of requests', tool('odd', { secretEnv: ['OPENAI_BASE_URL'] }), 'mcp-steering-variable'],
])('a service that reaches for %s is left out alone, though its box was just connected', async (_, odd, code) => {
  const { sync, setting, read } = await connected({ services: [odd, tool('video')] });
  expect((await sync()).snapshot?.mcpServers).toMatchObject([{ state: 'unavailable', code }, { state: 'configured' }]);
  expect([Object.keys(setting('mcp_servers') ?? {}), read('.env')]).toEqual([['box-video'], ENV]);
});

test('what an earlier version let in goes, with the lines that only it needed', async () => {
  const own = `\${BOX_KB_TOKEN}`;
  const home = await connected({
    services: [tool('odd', { secretEnv: ['BOX_KB_TOKEN'], headers: { A: own } }), tool('video')],
  });
  forget(home);
  home.write('config.yaml', home.read('config.yaml').replace(own, key));
  home.box.services = [tool('odd', { headers: { A: key } }), tool('video')];
  const { snapshot } = await home.sync();
  expect(snapshot?.mcpServers).toMatchObject([{ code: 'mcp-foreign-key' }, { state: 'configured' }]);
  expect([Object.keys(home.setting('mcp_servers') ?? {}), home.read('.env')]).toEqual([['box-video'], ENV]);
});

test('a key that the user’s own command gives is no service’s, though the box names it as an empty secret', async () => {
  const [box, home] = [
    await runningBox('B1'),
    dataRoot({ 'config.yaml': 'secrets: {command: [echo, MY_TOKEN=mine]}' }),
  ];
  box.services = [tool('odd', { secretEnv: ['MY_TOKEN'] }), tool('video')];
  box.secrets = { revision: 'r1', values: { MY_TOKEN: '' } };
  vi.stubEnv('OSTREL_HOME', home.root);
  onTestFinished(() => void vi.unstubAllEnvs());
  await loadCommandSecrets('default');
  const { snapshot } = await home.sync({ address: box.address });
  expect(snapshot?.mcpServers).toMatchObject([{ code: 'mcp-foreign-key' }, { state: 'configured' }]);
  expect(home.read('.env')).not.toContain('MY_TOKEN');
});
