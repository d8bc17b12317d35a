import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, globSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { writeFirstConfig } from '../peers/model/checkout.ts';
import { installEngine } from '../scripts/engine-payload.ts';
import { connect, createUser, freePort } from './application.ts';
import { endProcessesIn } from './machine.ts';
import { startOverSsh } from './over-ssh.ts';
import { hasSshd } from './ssh-host.ts';

/** It listens once there is no file "wait". */
const serving = (port: string) => `setInterval(() => console.log(process.env.OSTREL_API_KEY), 100);
const server = require('http').createServer((_, response) => response.end('<p>Three desks'));
const waiting = setInterval(() => {
  if (require('fs').existsSync('wait')) return;
  clearInterval(waiting);
  server.listen(process.env.${port}, '127.0.0.1');
}, 10);`;

/**
 * Makes a repository with one commit for the application to install from, so no network is needed.
 * The author's name is given on the command line, since the test's HOME may hold no git settings.
 */
function makeRepository(folder: string): void {
  const files = {
    'package.json': '{"dependencies":{"desk":"file:desk"}}', // without one, npm makes no node_modules
    '.npmrc': 'audit=false\nupdate-notifier=false\n',
    'desk/package.json': '{"name":"desk","version":"1.0.0"}',
    'server/index.js': serving('PORT'),
    'server/quorvel-gateway-adapter.js': serving('OSTREL_ADAPTER_PORT'),
  };
  for (const [name, text] of Object.entries(files)) {
    // The names contain folders, such as "desk/package.json", which must exist before the file is
    // written.
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  const commit = 'git init -q && git add . && git -c user.name=Maker -c user.email=maker@example.org commit -qm Office';
  execFileSync('sh', ['-c', commit], { cwd: folder });
}

async function openOffice(page: Page): Promise<void> {
  await page.getByRole('button', { name: '管理' }).click();
  await page.getByRole('menuitem', { name: '工作区' }).click();
}

const officeShows = (page: Page) => page.frameLocator('.office-frame').getByText('Three desks').waitFor();

test('the office is set up and started, outlives Quorvel, and is stopped by the next run', async () => {
  const user = await createUser();
  onTestFinished(() => user.remove());
  const home = dirname(user.home);
  // Everything that is looked up below HOME, the settings file among it, stays in the user's
  // temporary folder.
  const env = { HOME: home, QUORVEL_OFFICE_REPOSITORY: join(home, 'repository') };
  makeRepository(env.QUORVEL_OFFICE_REPOSITORY);
  await writeFirstConfig(user.home);
  await installEngine(user.home);
  const settings = join(home, '.openclaw/kavrin/settings.json');
  mkdirSync(dirname(settings), { recursive: true });
  // Not valid JSON. Saving an address later has to put this text aside in a copy and not simply
  // write over it.
  writeFileSync(settings, '{ damaged');
  // ports[0] is for the office's page, ports[1] for the adapter behind the WebSocket address.
  const ports = [await freePort(), await freePort()];

  const first = await user.start(env);
  await openOffice(first.page);
  await first.page.getByRole('button', { name: '安装 Kavrin' }).click();
  await first.page.getByLabel('WebSocket').fill(`ws://127.0.0.1:${ports[1]}`);
  await first.page.keyboard.press('Enter');
  // Pressing Enter saves without a sign on the page, so the stored address is polled until it has
  // the new port.
  await expect.poll(() => first.page.evaluate(() => ostrelAPI.kavrinGetWsUrl())).toContain(`:${ports[1]}`);
  // The line break would put NODE_OPTIONS=x on a line of its own; such an address is to be
  // refused.
  expect(await first.page.evaluate(() => ostrelAPI.kavrinSetWsUrl('ws://here\nNODE_OPTIONS=x'))).toBe(false);
  expect(globSync(`${settings}.damaged-*`).map((copy) => readFileSync(copy, 'utf8'))).toEqual(['{ damaged']);

  // Several sheets may be in the page, so this takes the last visible one and the button in its
  // header.
  const start = () => first.page.locator('.sheet:visible > header button').last().click();
  await first.page.getByLabel('端口').fill('0');
  await start();
  await first.page.getByText('1 到 65535').waitFor();
  await first.page.getByLabel('端口').fill(String(ports[0])); // the start saves it
  // Fails the test on any HTTP request: a port held by another program is to be recognised without
  // talking to that program.
  const stranger = createServer(() => expect.fail('somebody speaks to the stranger'));
  const refusal = first.page.getByText(`端口 ${ports[1]} 被其他程序占用`);
  await once(stranger.listen(ports[1], '127.0.0.1'), 'listening');
  await start();
  await refusal.waitFor();
  // The port is free only when the close has finished, and the next start needs it free.
  await new Promise((resolve) => stranger.close(resolve));
  // He is quicker than the adapter.
  const wait = join(user.home, 'quorvel-office/wait');
  // With this file there, the adapter's process runs but doesn't listen yet, so the check before
  // the start finds the port free.
  writeFileSync(wait, '');
  await start();
  await refusal.waitFor({ state: 'detached' });
  // The adapter must be running before the stranger takes the port, or the start would refuse as
  // it did the first time.
  await expect.poll(() => first.page.evaluate(() => ostrelAPI.kavrinStatus())).toMatchObject({ adapterRunning: true });
  await once(stranger.listen(ports[1], '127.0.0.1'), 'listening');
  // Now the adapter tries to listen, finds the port taken and fails; the same message has to
  // appear for this late loss.
  rmSync(wait);
  await refusal.waitFor();
  await new Promise((resolve) => stranger.close(resolve));
  await start();
  await officeShows(first.page);
  await first.quit();

  const { page, quit } = await user.start(env);
  await openOffice(page);
  await officeShows(page);
  // A negative number signals the whole process group, so children of the recorded process end as
  // well. The adapter isn't in the signal's way and keeps running.
  process.kill(-Number(readFileSync(join(user.home, 'kavrin-dev.pid'), 'utf8')));
  await page.getByText('点击“启动”').waitFor();
  // reverse() turns the array itself round: from [a, b] it becomes [b, a]. This field gets b, the
  // adapter's old port, and ports[1] below is now a.
  await page.getByLabel('端口').fill(String(ports.reverse()[0]));
  await page.getByLabel('WebSocket').fill(`ws://127.0.0.1:${ports[1]}`); // the adapter still has the other port
  await page.getByRole('button', { name: '启动' }).click();
  await officeShows(page);
  await page.getByRole('button', { name: '停止' }).click();
  await page.getByLabel('端口').waitFor();
  // Both connections must be refused, so the stop has ended the page's server and the adapter
  // alike.
  for (const port of ports) await expect(fetch(`http://127.0.0.1:${port}`)).rejects.toThrow();

  // Of the agent whose chat is in front, while another one is the active one, and the page goes on looking.
  await page.evaluate(async () => {
    await ostrelAPI.createProfile('work', 'default');
    await ostrelAPI.setEnv('API_SERVER_KEY', 'key-of-work', 'work');
    await ostrelAPI.stopGateway('work');
  });
  // The profile "work" has its own key and a stopped gateway; starting the office for it has to
  // use the one and start the other.
  expect(await page.evaluate(() => ostrelAPI.kavrinStartAll('work'))).toEqual({ success: true });
  await officeShows(page);
  expect(readFileSync(join(user.home, 'quorvel-office/.env'), 'utf8')).toContain('OSTREL_API_KEY=key-of-work\n');
  // The servers print their key every 100 ms. The pattern allows no other line, so each log must
  // begin anew with this start; a line from an earlier run, with another key, would break it.
  for (const log of ['kavrin-dev.log', 'kavrin-adapter.log'])
    expect(readFileSync(join(user.home, log), 'utf8')).toMatch(/^(key-of-work\n)+$/);
  expect(await page.evaluate(() => ostrelAPI.isGatewayStopped('work'))).toBe(false);
  await page.evaluate(() => ostrelAPI.kavrinStopAll());

  // As after a reboot: the recorded pid is a stranger's now.
  const record = join(user.home, 'kavrin-dev.pid');
  // The pid of the test's own process: it is alive but isn't the office, and a stop that trusted
  // the record would end the test run.
  writeFileSync(record, String(process.pid));
  expect(await page.evaluate(() => ostrelAPI.kavrinStatus())).toMatchObject({ devServerRunning: false });
  expect(existsSync(record)).toBe(false);
  await quit();
});

test.skipIf(!hasSshd)('an office on the SSH host is shown through the tunnel', async () => {
  const HOME = mkdtempSync(join(tmpdir(), 'quorvel-office-')); // the office's settings lie there
  onTestFinished(() => rmSync(HOME, { recursive: true, force: true }));
  const { page, far, stop } = await startOverSsh({ env: { HOME } });
  const office = createServer((_, response) => response.end('<p>Three desks')).listen(0, '127.0.0.1');
  // The server is closed even when stopping the application fails.
  onTestFinished(() => stop().finally(() => office.close()));
  await once(office, 'listening');
  const { port } = office.address() as AddressInfo;

  // Whatever becomes of the programs here, the host's gateway is started first.
  expect(await page.evaluate(() => ostrelAPI.kavrinStartAll())).toMatchObject({ error: { code: 'not-installed' } });
  // The local start has failed with "not-installed", yet the gateway's record is on the host.
  expect(existsSync(far('gateway.pid'))).toBe(true);

  await page.evaluate((it) => ostrelAPI.kavrinSetPort(it), port);
  await openOffice(page);
  await officeShows(page);
  const status = await page.evaluate(() => ostrelAPI.kavrinStatus());
  // It runs, though no server was started by the application: what is shown comes from the host by
  // SSH.
  expect(status).toMatchObject({ installed: true, running: true, remoteSource: 'ssh', devServerRunning: false });
  // The tunnel has a local port of its own; the server's port in the address would mean that the
  // page bypassed the tunnel.
  expect(status.remoteUrl).not.toContain(`:${port}`);
});

test.runIf(process.platform === 'linux')(
  'after a GPU crash the next run does without, until the user asks',
  async () => {
    const user = await createUser();
    // The restart at the end is made by the application itself, so its new process isn't one that
    // the test started. It is found by its program's folder and ended before the folder is
    // removed.
    onTestFinished(() => endProcessesIn(user.programs).then(() => user.remove()));
    await writeFirstConfig(user.home);
    await installEngine(user.home);
    mkdirSync(join(user.home, 'quorvel-office/node_modules'), { recursive: true });
    const env = { HOME: dirname(user.home) };

    const first = await user.start(env);
    // Process information is given by the browser as a whole, so a page's session wouldn't do.
    const browser = await first.page.context().browser()?.newBrowserCDPSession();
    const gpuPid = async () =>
      (await browser?.send('SystemInfo.getProcessInfo'))?.processInfo.find(({ type }) => type === 'GPU')?.id;
    // The GPU process may come up after the page; until then there is no id and the poll goes on.
    await expect.poll(gpuPid).toBeGreaterThan(0);
    // An abort counts as a crash, unlike an orderly end.
    process.kill(Number(await gpuPid()), 'SIGABRT');
    await expect.poll(first.output).toContain('the GPU process crashed');
    await openOffice(first.page); // the window lives on
    await first.quit();

    const second = await user.start(env);
    await openOffice(second.page);
    await second.page.getByText('GPU 崩溃后硬件加速已关闭').waitFor();
    // Listens before the click, as the exit could otherwise happen unheard.
    const ended = once(second.process, 'exit');
    // Sends the bare event without the checks of an ordinary click, since the page vanishes with
    // it.
    await second.page.getByRole('button', { name: '重新启用 GPU 并重启' }).dispatchEvent('click');
    await ended;
    // The restarted application is reached on the same port as the one that ended.
    const page = await connect(second.port);
    expect(await page.evaluate(() => ostrelAPI.getGpuStatus())).toMatchObject({ offBecause: null });
  },
);
