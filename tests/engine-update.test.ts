import { spawn } from 'node:child_process';
import { appendFile, cp, readdir, readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { dist } from '../scripts/build.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { listProcesses } from '../src/main/processes/process-table.ts';
import { digest } from '../src/main/shared-files/index.ts';
import { createUser, freePort } from './application.ts';
import { engineProcessesIn } from './machine.ts';

let user: Awaited<ReturnType<typeof createUser>>;
beforeAll(async () => {
  user = await createUser();
  await writeFirstConfig(user.home);
  await installEngine(user.home);
});
afterAll(() => user.remove());

const engine = (path: string) => join(user.home, 'ostrel-agent', path);
const gateways = () => engineProcessesIn(user.home).filter(({ command }) => command.endsWith(' gateway'));
const gatewayIsBack = () => expect.poll(() => gateways().length).toBe(1);

/** A build whose engine has one more line in its server. */
async function buildWith(ref: string, line: string): Promise<NodeJS.ProcessEnv> {
  const build = join(user.home, '..', ref);
  await cp(join(dist, 'offline'), build, { recursive: true });
  async function edit(file: string, change: (text: string) => string) {
    await writeFile(join(build, 'resources', file), change(await readFile(join(build, 'resources', file), 'utf8')));
  }
  const server = join(build, 'resources/offline-payload/files/ostrel_cli/web_server.py');
  const before = digest(await readFile(server));
  await appendFile(server, `\n${line}\n`);
  const after = digest(await readFile(server));
  await edit('offline-payload/payload-manifest.json', (text) => text.replace(before, after));
  await edit('engine-release.json', (text) => JSON.stringify({ ...JSON.parse(text), ref }));
  return { QUORVEL_APPLICATION: build };
}

async function ask(page: Page, text: string): Promise<void> {
  await page.getByRole('textbox').fill(`${text} !tool`);
  await page.keyboard.press('Enter');
  await page.getByRole('main').getByText('The file has two lines').waitFor();
}

test('a backup brings a deleted conversation back, and a cut one changes nothing', async () => {
  const { page, quit } = await user.start();
  await ask(page, 'Remember me');
  await page.evaluate(() => ostrelAPI.startGateway());
  await expect.poll(() => page.evaluate(() => ostrelAPI.gatewayStatus())).toBe(true);
  const conversations = () => page.evaluate(async () => (await ostrelAPI.syncSessionCache()).map(({ id }) => id));
  const [id = ''] = await conversations();

  const backup = await page.evaluate(() => ostrelAPI.runOstrelBackup());
  const archive = backup.success ? backup.path : '';
  expect((await stat(archive)).mode & 0o777).toBe(0o600);
  await page.evaluate(async (id) => {
    const { token } = await ostrelAPI.previewSessionDeletion([id]);
    await ostrelAPI.deleteSession(id, undefined, token);
  }, id);

  await writeFile(`${archive}.cut`, (await readFile(archive)).subarray(0, -4));
  const restore = (path: string) =>
    page.evaluate(async (path) => {
      const inspected = await ostrelAPI.inspectBackup(path);
      return inspected.success ? ostrelAPI.runOstrelImport(path, undefined, inspected.question) : inspected;
    }, path);
  expect(await restore(`${archive}.cut`)).toMatchObject({ success: false, error: 'archive-unusable' });
  expect(await conversations()).toEqual([]);
  expect(await restore(archive)).toEqual({ success: true, agents: ['default'], failures: [] });
  expect(await conversations()).toEqual([id]);
  await gatewayIsBack();
  await quit();
});

test('an engine that does not start gives way to the old one, and the window says so', async () => {
  const { page, quit } = await user.start(await buildWith('v0.9.8', 'raise ImportError("broken on purpose")'));
  await page.getByRole('navigation').getByText('本地引擎启动失败，点此重试').waitFor();
  expect(await readFile(engine('ostrel_cli/web_server.py'), 'utf8')).not.toContain('on purpose');
  await gatewayIsBack();
  await ask(page, 'Still there?');
  await quit();
});

/** The whole answer of the gateway; a cut one is none. */
async function askGateway(content: string): Promise<string> {
  const key = /^API_SERVER_KEY=["']?([^"'\n]+)/m.exec(await readFile(join(user.home, '.env'), 'utf8'))?.[1];
  const answer = await fetch(`http://127.0.0.1:${user.apiPort}/v1/chat/completions`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${key}` },
    body: JSON.stringify({ messages: [{ role: 'user', content }] }),
  });
  return answer.text();
}

test('a new engine takes over from all that ran on the old one once that is idle, and from nothing else', async () => {
  const env = { ...process.env, OSTREL_HOME: join(user.home, '../elsewhere'), OSTREL_STANDIN: 'ignore-term' };
  const words = [engine('ostrel'), 'serve', '--port', String(await freePort())];
  const left = spawn(engine('venv/bin/python'), words, { env, stdio: 'ignore' });
  const stranger = spawn('/usr/bin/python3', ['-c', 'import time; time.sleep(600)']);
  onTestFinished(() => void stranger.kill());
  await writeFile(engine('notes.txt'), 'mine');
  const [oldGateway] = gateways();
  const reply = askGateway('!slow:25');

  const { page, quit } = await user.start(await buildWith('v0.9.9', '# newer'));
  await page.getByRole('navigation').getByText('正在更新后端组件…').waitFor();
  expect(await reply).toContain('[DONE]');
  await page.getByRole('main').getByText(/更新/).first().waitFor();
  await page.getByText(/你自己的文件已移至/).waitFor();

  expect(await page.evaluate(() => ostrelAPI.getEngineRef())).toBe('v0.9.9');
  expect([left.signalCode, stranger.signalCode]).toEqual(['SIGKILL', null]);
  expect((await listProcesses())?.map((row) => row.pid)).not.toContain(oldGateway?.pid);
  await gatewayIsBack();
  const kept = (await readdir(user.home)).filter((name) => name.startsWith('ostrel-agent.'));
  expect(await Promise.all(kept.map((name) => readdir(join(user.home, name))))).toEqual([['notes.txt']]);
  await page.getByRole('navigation').getByText('Remember me').waitFor();
  await ask(page, 'And now?');
  await quit();
});

test('a repair from the banner leaves the draft where it was', async () => {
  await appendFile(engine('ostrel_cli/web_server.py'), '\nraise ImportError("damaged")\n');
  await writeFile(
    engine('.quorvel-ref'),
    JSON.parse(await readFile(join(dist, 'offline/resources/engine-release.json'), 'utf8')).ref,
  );
  const { page, quit } = await user.start();
  await page.getByRole('textbox').fill('Anybody there?');
  await page.keyboard.press('Enter');
  const repair = page.getByRole('button', { name: '重新安装' });
  await repair.waitFor();
  await page.getByRole('textbox').fill('Not sent yet');
  await repair.click();
  await page.getByRole('button', { name: '安装 Quorvel' }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.locator('.main-screen:not([hidden])').waitFor({ state: 'attached' });
  expect(await page.getByRole('textbox').inputValue()).toBe('Not sent yet');
  await ask(page, 'Back again?');
  await quit();
});
