import { type ChildProcess, execFile, execFileSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { pythonService, sharedSkill } from '../peers/box/record.ts';
import { root } from '../scripts/build.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { disconnectFrom, openSession, synchronizeWith } from '../src/main/boxes/at-once.fixture.ts';
import { dataRoot, runningBox } from '../src/main/boxes/office.fixture.ts';
import { parseEnv } from '../src/main/engine-files/index.ts';
import { killedAtStep } from '../src/main/roots/killed-at-step.fixture.ts';
import { createUser } from './application.ts';
import { canMakeNetworks, createOfficeNetwork } from './office-network.ts';
import { startPracticeModel } from './practice-model.ts';

const CONFIG = `# My settings.
model:
  provider: custom   # for now
  default: mine
  base_url: http://127.0.0.1:1/v1
`;

/** As the engine reads it. */
function readByPython(file: string) {
  const program = 'import json, sys, yaml; print(json.dumps(yaml.safe_load(open(sys.argv[1]))))';
  return JSON.parse(execFileSync('/usr/bin/python3', ['-c', program, file], { encoding: 'utf8' }));
}

test.skipIf(!canMakeNetworks)(
  'a search finds the boxes of the network, and refuses one that is not who it says',
  async () => {
    const network = await createOfficeNetwork();
    onTestFinished(network.close);
    await network.startBox('10.77.0.2', 'B1');
    await (await network.startBox('10.77.0.3', 'B2')).change({ announcedSerial: 'B3' });
    const home = dataRoot({ 'config.yaml': CONFIG });
    const program = `const { synchronizeWith } = await import(process.argv[1]);
    const { discoveredBoxes } = await synchronizeWith(process.argv[2], { discoverOnly: true });
    const [{ address, serialNumber }] = discoveredBoxes;
    await synchronizeWith(process.argv[2], { address, expectedSerial: serialNumber });
    console.log(JSON.stringify(discoveredBoxes));`;
    const words = ['-e', program, join(root, 'src/main/boxes/at-once.fixture.ts'), home.root];
    const { stdout } = await promisify(execFile)(...network.atDesk(process.execPath, ...words));

    expect(JSON.parse(stdout.trim().split('\n').at(-1) ?? '')).toMatchObject([
      { address: '10.77.0.2', serialNumber: 'B1', siteName: 'Office B1', state: 'ready' },
      { address: '10.77.0.3', serialNumber: 'B3', connectionError: 'identity-mismatch' },
    ]);
    expect(home.read('config.yaml').slice(0, CONFIG.length)).toBe(CONFIG);
    expect(readByPython(join(home.root, 'config.yaml')).custom_providers).toMatchObject([
      { name: 'quorvel-box-chat', model: 'practice', base_url: 'http://10.77.0.2:18500/v1', supports_vision: false },
    ]);
  },
);

test("a box's model, service and skill work, also after a disconnect that was killed half-way", async () => {
  const user = await createUser();
  onTestFinished(user.remove);
  await installEngine(user.home);
  const path = (name: string) => join(user.home, name);
  const read = (name: string) => readFileSync(path(name), 'utf8');
  writeFileSync(path('config.yaml'), CONFIG);
  const box = await runningBox('B1', {
    services: [pythonService('kb')],
    secrets: { revision: 'r1', values: { BOX_KB_TOKEN: 'secret' } },
    skills: [{ ...sharedSkill('minutes'), id: 'skill-17' }],
  });
  await synchronizeWith(user.home, { address: box.address, pythonPath: path('ostrel-agent/venv/bin/python') });

  const { command, args, env } = readByPython(path('config.yaml')).mcp_servers['box-kb'];
  const filled = JSON.parse(
    JSON.stringify(env).replace(/\$\{(\w+)\}/g, (_, name) => parseEnv(read('.env'))[name] ?? ''),
  );
  const input = `${JSON.stringify({ id: 1, method: 'tools/call', params: { name: 'search', arguments: { query: 'leave' } } })}\n`;
  expect(execFileSync(command, args, { env: filled, input, encoding: 'utf8' })).toContain('The office knows of leave.');

  for (let step = 0; read('config.yaml').includes('quorvel-box'); step += 6) {
    await openSession(user.home).start();
    killedAtStep(step, '../boxes/at-once.fixture.ts', 'disconnectFrom', user.home, 'B1');
  }
  expect(existsSync(path('.intranet-skills-transaction.json'))).toBe(true);

  const app = await user.start();
  const { page } = app;
  const shown = (selector: string) => page.locator(selector).filter({ visible: true });
  const say = (text: string) =>
    shown('textarea')
      .fill(text)
      .then(() => page.keyboard.press('Enter'));
  await shown('.model-trigger').click();
  await page.locator('.model-list .row', { hasText: 'practice' }).click();
  await say('Hello');
  await page.getByRole('main').getByText('For real answers').waitFor();
  expect(box.requests.at(-1)?.path).toBe('/v1/chat/completions');
  await say('!skill:minutes');
  await page.getByRole('main').getByText('I follow the skill minutes.').waitFor();
  expect(JSON.parse(read('skills/.usage.json'))).toEqual({ minutes: { use_count: 1 } });
  await app.quit();

  expect(await disconnectFrom(user.home, 'B1')).toBe('committed');
  expect(read('config.yaml').slice(0, CONFIG.length)).toBe(CONFIG);
  expect(read('config.yaml') + read('.env') + read('models.json')).not.toMatch(
    /quorvel.box|box-kb|managed-skills|BOX_KB/i,
  );
});

test("a message that is sent while an engine takes over an appliance's change waits for it", async () => {
  const user = await createUser();
  onTestFinished(user.remove);
  await installEngine(user.home);
  const box = await runningBox();
  const servers: ChildProcess[] = [];
  onTestFinished(() => void servers[0]?.kill());
  const model = { provider: 'custom', default: 'practice', base_url: await startPracticeModel(servers) };
  writeFileSync(join(user.home, 'config.yaml'), JSON.stringify({ model }));
  const app = await user.start();
  const { page } = app;
  const answers = page.getByRole('main').getByText('For real answers');
  async function ask(count: number) {
    const field = page.locator('textarea').filter({ visible: true });
    await field.fill('Hello');
    await field.press('Enter');
    await expect.poll(() => answers.count(), { timeout: 30_000 }).toBe(count);
  }
  const isReady = async () => (await page.evaluate(() => ostrelAPI.getIntranetStatus())).phase === 'ready';
  await ask(1);
  await page.evaluate(() => ostrelAPI.startGateway());
  await page.evaluate((address) => ostrelAPI.syncIntranet(address, 'B1'), box.address);
  for (const [round, delay] of [300, 600, 1000].entries()) {
    await expect.poll(isReady).toBe(true);
    box.models = box.models.map((it) => ({ ...it, supportsImages: !it.supportsImages }));
    void page.evaluate(() => ostrelAPI.syncIntranet());
    await page.waitForTimeout(delay);
    await ask(round + 2);
  }
  await app.quit();
});
